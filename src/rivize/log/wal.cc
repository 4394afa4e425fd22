#include "rivize/log/wal.h"

#include <set>
#include <utility>

#include <fmt/core.h>

#include "base/env.h"

namespace kelbrant::rivize {
namespace {

// Older versions spread a log file over four stripes; these follow the name of the first.
constexpr std::string_view kStripeSuffixes[] = {"", ".s1", ".s2", ".s3"};

std::optional<uint64_t> number_in(std::string_view file_name, std::string_view prefix) {
  constexpr std::string_view kEnding = ".log";
  if (!file_name.starts_with(prefix) || !file_name.ends_with(kEnding)) return std::nullopt;
  file_name.remove_prefix(prefix.size());
  file_name.remove_suffix(kEnding.size());
  return parse_decimal(file_name);
}

Result<> replay_stripe(FileSystem& file_system, const std::string& path, bool make_durable,
                       FrameVisitor visit) {
  const IoResult<std::unique_ptr<File>> file = file_system.open(path, OpenMode::kRead);
  if (!file) return file.error().is_not_found() ? Result<>() : fail(file.error());
  TRY(read_frames(**file, visit));
  if (make_durable) TRY((*file)->sync_data());
  return {};
}

}  // namespace

std::string WalName::path(uint64_t number) const {
  return fmt::format("{}/{}{}.log", dir, prefix, number);
}

Result<ReplayedWal> replay_wal(FileSystem& file_system, const WalName& name, bool make_durable,
                               FrameVisitor visit) {
  const std::vector<std::string> file_names = TRY(file_system.list(name.dir));
  std::set<uint64_t> numbers;
  for (const std::string& file_name : file_names) {
    if (const auto number = number_in(file_name, name.prefix)) numbers.insert(*number);
  }
  ReplayedWal replayed;
  for (const uint64_t number : numbers) {
    const std::string& path = replayed.paths.emplace_back(name.path(number));
    for (const std::string_view suffix : kStripeSuffixes) {
      TRY(replay_stripe(file_system, path + std::string(suffix), make_durable, visit));
    }
    replayed.next_number = number + 1;
  }
  return replayed;
}

// The first stripe goes first, and with it the whole file as far as replay is concerned.
Result<> remove_wal_file(LogContext& context, const std::string& path) {
  for (const std::string_view suffix : kStripeSuffixes) {
    const IoResult<> removed = context.file_system.remove(path + std::string(suffix));
    if (!removed && !removed.error().is_not_found()) return fail(removed.error());
    if (removed || suffix.empty()) TRY(context.sync_dir(parent_dir(path)));
  }
  return {};
}

Wal::Wal(LogContext& context, WalName name, SyncMode mode, std::chrono::microseconds interval)
    : context_(context), name_(std::move(name)), mode_(mode), interval_(interval) {}

Result<> Wal::start(ReplayedWal earlier) {
  paths_ = std::move(earlier.paths);
  next_number_ = earlier.next_number;
  std::shared_ptr<LogFile> first = TRY(create_next());
  if (mode_ == SyncMode::kInterval) syncer_.emplace(interval_);
  go_on_in(std::move(first));
  return {};
}

Result<> Wal::append(ByteView frames) {
  if (!file_) return fail(VeskError(VeskError::Kind::kReadOnly, "wal unavailable"));
  return file_->append(frames);
}

Result<std::vector<std::string>> Wal::rotate() {
  std::shared_ptr<LogFile> next = TRY(create_next());
  TRY(std::exchange(file_, nullptr)->close());
  std::vector<std::string> earlier = std::exchange(paths_, {});
  go_on_in(std::move(next));
  return earlier;
}

void Wal::close() {
  syncer_.reset();
  if (file_) (void)std::exchange(file_, nullptr)->close();
}

Result<std::shared_ptr<LogFile>> Wal::create_next() {
  return LogFile::create(context_, name_.path(next_number_), mode_);
}

void Wal::go_on_in(std::shared_ptr<LogFile> file) {
  paths_.push_back(name_.path(next_number_++));
  file_ = std::move(file);
  if (syncer_) syncer_->watch(file_);
}

}  // namespace kelbrant::rivize
