// One file of a write-ahead log, open for appending. A failed append leaves no part of a frame
// behind, and a failed sync poisons the database. One thread at a time appends and closes; any
// thread may sync, and appends do not wait for it.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/files/file.h"
#include "base/threads/mutex.h"
#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/log/poison.h"

namespace kelbrant::rivize {

// What all logs of one database share.
struct LogContext {
  FileSystem& file_system;
  Poison& poison;
  std::atomic<uint64_t> syncs = 0;  // for commits and at the end of a file, not those by interval

  // A failure poisons, unless no descriptor was free: then no sync began, and it can be retried.
  Result<> sync_dir(const std::string& dir);
};

class LogFile {
 public:
  // Creates an empty file and makes its name durable.
  static Result<std::shared_ptr<LogFile>> create(LogContext& context, const std::string& path,
                                                 SyncMode mode);
  LogFile(LogContext& context, std::unique_ptr<File> file, SyncMode mode);

  // Appends whole frames: all of them or, after a failure, none.
  Result<> append(ByteView frames);

  // Both make durable all that was appended before the call. They may be called after `close`.
  Result<> sync_for_commits() { return sync("wal group-commit fsync", /*counted=*/true); }
  Result<> sync_by_interval() { return sync("wal interval fsync", /*counted=*/false); }

  // Syncs first.
  Result<> close();

 private:
  Result<> sync(std::string_view what, bool counted) EXCLUDES(sync_mutex_);
  Result<> sync_file(std::string_view what) REQUIRES(sync_mutex_);
  void cut_back() EXCLUDES(sync_mutex_);
  void fill_ahead(uint64_t end);
  void write_back(uint64_t end);

  LogContext& context_;
  const std::unique_ptr<File> file_;
  const SyncMode mode_;

  std::atomic<uint64_t> end_ = 0;
  uint64_t filled_ = 0;
  uint64_t written_back_ = 0;

  // The kernel reports a failed write-back to one fsync only, so syncs take turns and remember it.
  Mutex sync_mutex_;
  uint64_t synced_ GUARDED_BY(sync_mutex_) = 0;
  bool sync_failed_ GUARDED_BY(sync_mutex_) = false;
};

}  // namespace kelbrant::rivize
