#include "rivize/log/wal.h"

#include <algorithm>
#include <limits>
#include <set>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"

namespace kelbrant::rivize {
namespace {

// Higher file numbers are refused: after a wrap-around, a new file could replace one in use.
constexpr uint64_t kHighestNumber = std::numeric_limits<uint64_t>::max() / 2;

constexpr std::chrono::microseconds kDefaultInterval = std::chrono::milliseconds(128);

// More bytes than this are not deferred, as the copy would cost more than it saves.
constexpr size_t kMostDeferred = 64 << 10;

// Older versions spread a log file over stripes, of which the first is removed first: those without
// it are flushed. They are only read.
constexpr std::string_view kStripes[] = {".log", ".log.s1", ".log.s2", ".log.s3"};

std::optional<uint64_t> number_in(std::string_view file_name, std::string_view prefix) {
  if (!file_name.starts_with(prefix)) return std::nullopt;
  const size_t dot = file_name.find('.');
  if (dot == file_name.npos || std::ranges::count(kStripes, file_name.substr(dot)) == 0) {
    return std::nullopt;
  }
  return parse_decimal(file_name.substr(prefix.size(), dot - prefix.size()));
}

// After a failed fsync the kernel keeps the pages but takes them for clean: replay can read them,
// but no later sync writes them. Writing the same bytes again makes them dirty.
//
// What follows the frames is given up for good, as the next commits take its numbers: a disk that
// gave it back garbled now, and sound at a later open, would hide them.
Result<> write_again(FileSystem& file_system, const std::string& path, const FramesRead& frames) {
  constexpr uint64_t kStep = 1 << 20;
  constexpr ByteView kNoSize = "\xff\xff\xff\xff";  // not zeros, or nothing would tell of a loss
  const std::unique_ptr<File> file = TRY(file_system.open(path, OpenMode::kUpdate));
  Bytes piece;
  for (uint64_t offset = 0; offset < frames.size; offset += piece.size()) {
    piece.resize(std::min(frames.size - offset, kStep));
    TRY(read_piece(*file, offset, piece));
    TRY(file->write_at(offset, piece));
  }
  if (frames.is_cut_off) TRY(file->write_at(frames.size, kNoSize));
  TRY(file->sync_data());
  TRY(file->close());
  return {};
}

}  // namespace

std::string WalName::file(uint64_t number) const { return fmt::format("{}{}.log", prefix, number); }

Result<ReplayedWal> replay_wal(FileSystem& file_system, const WalName& name, bool make_durable,
                               FrameVisitor visit) {
  const std::vector<std::string> file_names = TRY(file_system.list(name.dir));
  std::set<uint64_t> numbers;
  for (const std::string& file_name : file_names) {
    if (const auto number = number_in(file_name, name.prefix)) numbers.insert(*number);
  }
  ReplayedWal replayed;
  std::vector<std::pair<std::string, FramesRead>> newest;  // the last with frames, and those after
  for (const uint64_t number : numbers) {
    if (number > kHighestNumber) {
      return fail(Error(Error::Kind::kCorruption, "log number out of range"));
    }
    const bool is_flushed = std::ranges::count(file_names, name.file(number)) == 0;
    for (const std::string_view stripe : kStripes) {
      const std::string file_name = fmt::format("{}{}{}", name.prefix, number, stripe);
      if (std::ranges::count(file_names, file_name) == 0) continue;
      const std::string& path = replayed.paths.emplace_back(name.dir + '/' + file_name);
      if (is_flushed) continue;
      const std::unique_ptr<File> file = TRY(file_system.open(path, OpenMode::kRead));
      const FramesRead frames = TRY(read_frames(*file, visit));
      replayed.is_cut_off |= frames.is_cut_off;
      if (frames.size > 0) newest.clear();
      if (frames.size > 0 || frames.is_cut_off) newest.emplace_back(path, frames);
      if (make_durable) TRY(file->sync_data());
    }
    replayed.next_number = number + 1;
  }
  // All older files were synced before the newest took its first frame.
  if (!make_durable) return replayed;
  for (const auto& [path, frames] : newest) TRY(write_again(file_system, path, frames));
  return replayed;
}

Wal::Wal(LogContext& context, WalName name, SyncMode mode, std::chrono::microseconds interval)
    : context_(context),
      name_(std::move(name)),
      mode_(mode),
      interval_(interval.count() > 0 ? interval : kDefaultInterval) {}

Result<> Wal::start(ReplayedWal earlier) {
  paths_ = std::move(earlier.paths);
  next_number_ = earlier.next_number;
  go_on_in(TRY(create_next()));
  if (mode_ != SyncMode::kInterval) return {};
  const auto pass = [this] {
    sync_by_interval();
    return interval_;
  };
  syncer_.emplace("vesk-wal-sync", pass, "spawn wal sync thread");
  return {};
}

Result<> Wal::append(ByteView frames) {
  TRY(write_deferred());
  return write(frames);
}

Result<> Wal::defer(ByteView frames) {
  if (mode_ == SyncMode::kFull || !file_ || deferred_.size() + frames.size() > kMostDeferred) {
    return append(frames);
  }
  deferred_ += frames;
  return {};
}

Result<> Wal::write_deferred() {
  if (deferred_.empty()) return {};
  TRY(write(deferred_));
  deferred_.clear();
  return {};
}

Result<> Wal::write(ByteView frames) {
  if (!file_) return fail(Error(Error::Kind::kReadOnly, "wal unavailable"));
  return file_->append(frames);
}

Result<std::vector<std::string>> Wal::rotate() {
  TRY(write_deferred());
  std::shared_ptr<LogFile> next = TRY(create_next());
  TRY(std::exchange(file_, nullptr)->close());
  std::vector<std::string> earlier = std::exchange(paths_, {});
  go_on_in(std::move(next));
  return earlier;
}

void Wal::close() {
  syncer_.reset();
  (void)write_deferred();
  if (file_) (void)std::exchange(file_, nullptr)->close();
}

Result<std::shared_ptr<LogFile>> Wal::create_next() {
  return LogFile::create(context_, name_.path(next_number_), mode_);
}

void Wal::go_on_in(std::shared_ptr<LogFile> file) {
  paths_.push_back(name_.path(next_number_++));
  file_ = std::move(file);
  const MutexLock lock(syncer_mutex_);
  to_sync_ = file_;
}

void Wal::sync_by_interval() {
  const std::shared_ptr<LogFile> file = [this] {
    const MutexLock lock(syncer_mutex_);
    return to_sync_;
  }();
  (void)file->sync_by_interval();  // a failure poisons
}

}  // namespace kelbrant::rivize
