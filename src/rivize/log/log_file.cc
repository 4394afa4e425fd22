#include "rivize/log/log_file.h"

#include <algorithm>
#include <utility>

#include "rivize/common/descriptors.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kPage = 4096;
constexpr uint64_t kLargestFill = 256 << 10;
constexpr uint64_t kFillPiece = 16 << 10;
constexpr uint64_t kLargestFrameWorthFilling = 16 << 10;
constexpr uint64_t kWriteBackStep = 1 << 20;

}  // namespace

Result<> LogContext::sync_dir(const std::string& dir) {
  const IoResult<> synced = file_system.sync_dir(dir);
  if (synced) return {};
  const IoError& error = synced.error();
  if (!is_out_of_descriptors(error)) poison.set("directory fsync", error.message());
  return fail(error);
}

Result<std::shared_ptr<LogFile>> LogFile::create(LogContext& context, const std::string& path,
                                                 SyncMode mode) {
  std::unique_ptr<File> file = TRY(context.file_system.open(path, OpenMode::kReplace));
  TRY(context.sync_dir(parent_dir(path)));
  return std::make_shared<LogFile>(context, std::move(file), mode);
}

LogFile::LogFile(LogContext& context, std::unique_ptr<File> file, SyncMode mode)
    : context_(context), file_(std::move(file)), mode_(mode) {}

Result<> LogFile::append(ByteView frames) {
  const uint64_t start = end_.load(std::memory_order_relaxed);
  if (const IoResult<> written = file_->write_at(start, frames); !written) {
    cut_back();
    return fail(written.error());
  }
  const uint64_t end = start + frames.size();
  if (mode_ != SyncMode::kFull) {
    write_back(end);
  } else if (frames.size() <= kLargestFrameWorthFilling) {
    fill_ahead(end);
  }
  end_.store(end, std::memory_order_release);
  return {};
}

// Undoes a failed append durably, or a power cut could bring back a commit that was refused.
void LogFile::cut_back() {
  MutexLock lock(sync_mutex_);
  filled_ = end_;
  if (const IoResult<> cut = file_->truncate(end_); !cut) {
    context_.poison.set("wal truncate", cut.error().message());
    return;
  }
  (void)sync_file("wal truncate");
}

// Preallocates the file with zeros, for speed only, so a failure is ignored. Syncing frames that
// replace zeros needs no journal commit, since the file neither grows nor gains blocks. The zeros
// are written in small pieces: the page cache keeps one write as one unit, and every later write
// and sync would walk all blocks of a large one.
void LogFile::fill_ahead(uint64_t end) {
  if (end < filled_) return;
  filled_ = (end + std::clamp(end, kPage, kLargestFill)) / kPage * kPage;
  static constexpr char kZeros[kFillPiece] = {};
  while (end < filled_) {
    const uint64_t size = std::min(filled_ - end, kFillPiece - end % kFillPiece);
    if (!file_->write_at(end, {kZeros, size})) return;
    end += size;
  }
}

// Starts to write the frames to the disk early, as commits wait while `close` syncs the rest.
void LogFile::write_back(uint64_t end) {
  const uint64_t until = end / kWriteBackStep * kWriteBackStep;
  if (until == written_back_) return;
  file_->start_writeback(written_back_, until - written_back_);
  written_back_ = until;
}

Result<> LogFile::sync(std::string_view what, bool counted) {
  MutexLock lock(sync_mutex_);
  if (sync_failed_) return context_.poison.check();
  const uint64_t end = end_.load(std::memory_order_acquire);
  if (end == synced_) return {};
  TRY(sync_file(what));
  synced_ = end;
  if (counted) ++context_.syncs;
  return {};
}

Result<> LogFile::sync_file(std::string_view what) {
  const IoResult<> synced = file_->sync_data();
  if (synced) return {};
  sync_failed_ = true;
  context_.poison.set(what, synced.error().message());
  return fail(synced.error());
}

Result<> LogFile::close() {
  const Result<> synced = sync("wal close", /*counted=*/true);
  MutexLock lock(sync_mutex_);
  if (const IoResult<> closed = file_->close(); !closed) {
    context_.poison.set("wal close", closed.error().message());
    return fail(closed.error());
  }
  return synced;
}

}  // namespace kelbrant::rivize
