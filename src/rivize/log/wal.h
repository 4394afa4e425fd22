// A write-ahead log: a series of numbered files, of which the newest takes frames. Each file is
// durable before the next takes its first frame, so a power cut can only lose the newest frames,
// never one from the middle. One thread at a time.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/periodic_thread.h"
#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/log/frame.h"
#include "rivize/log/log_file.h"

namespace kelbrant::rivize {

// File N of a log is "<dir>/<prefix>N.log".
struct WalName {
  static WalName unified(std::string database_dir) { return {database_dir, "unified-wal-"}; }
  static WalName of_family(std::string family_dir) { return {family_dir, "wal-"}; }

  std::string file(uint64_t number) const;
  std::string path(uint64_t number) const { return dir + '/' + file(number); }

  std::string dir;
  std::string_view prefix;
};

// The files of a log that an earlier process left.
struct ReplayedWal {
  std::vector<std::string> paths;  // oldest first
  uint64_t next_number = 0;
  bool is_cut_off = false;  // something that is no frame follows the last one of a file
};

// Visits every frame of a log. `make_durable` also syncs them: a kill or a failed sync may have
// left them only in the page cache, and a power cut could then lose them but keep newer frames.
Result<ReplayedWal> replay_wal(FileSystem& file_system, const WalName& name, bool make_durable,
                               FrameVisitor visit);

class Wal {
 public:
  // Opens no file; `start` does.
  Wal(LogContext& context, WalName name, SyncMode mode, std::chrono::microseconds interval);

  // Opens a new file, numbered after the replayed ones.
  Result<> start(ReplayedWal earlier);

  // `ReadOnly` while no file is open.
  Result<> append(ByteView frames);

  // Like `append`, but the frames may stay in memory until `write_deferred`. `append` and `rotate`
  // call that first. If it fails they fail too, and the frames stay deferred.
  Result<> defer(ByteView frames);
  Result<> write_deferred();

  // Starts a new file and returns the paths of the earlier ones, oldest first, for the caller to
  // remove. If the new file cannot be created, nothing changes.
  Result<std::vector<std::string>> rotate();

  // Writes the deferred frames and closes the file. If the sync or the close fails, it poisons.
  void close();

  const WalName& name() const { return name_; }
  SyncMode mode() const { return mode_; }
  const std::shared_ptr<LogFile>& file() const { return file_; }
  size_t earlier_files() const { return paths_.empty() ? 0 : paths_.size() - 1; }

 private:
  Result<> write(ByteView frames);
  Result<std::shared_ptr<LogFile>> create_next();
  void go_on_in(std::shared_ptr<LogFile> file);
  void sync_by_interval() EXCLUDES(syncer_mutex_);

  LogContext& context_;
  const WalName name_;
  const SyncMode mode_;
  const std::chrono::microseconds interval_;

  uint64_t next_number_ = 0;
  std::vector<std::string> paths_;  // since the last rotation; the open file's is the last
  std::shared_ptr<LogFile> file_;
  Bytes deferred_;

  Mutex syncer_mutex_;
  std::shared_ptr<LogFile> to_sync_ GUARDED_BY(syncer_mutex_);  // `file_`, for the syncer
  std::optional<PeriodicThread> syncer_;                        // in `Interval` mode
};

}  // namespace kelbrant::rivize
