// A write-ahead log: a series of numbered files, of which the newest takes frames. Each file is
// durable before the next takes its first frame, so what a power cut leaves is always an unbroken
// beginning of what was appended. One thread at a time.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "rivize/config.h"
#include "rivize/error.h"
#include "rivize/log/frame.h"
#include "rivize/log/interval_syncer.h"
#include "rivize/log/log_file.h"

namespace kelbrant::rivize {

// File N of a log is "<dir>/<prefix>N.log".
struct WalName {
  static WalName unified(std::string database_dir) { return {database_dir, "unified-wal-"}; }
  static WalName of_family(std::string family_dir) { return {family_dir, "wal-"}; }

  std::string path(uint64_t number) const;

  std::string dir;
  std::string_view prefix;
};

// The files of a log that an earlier process left.
struct ReplayedWal {
  std::vector<std::string> paths;  // oldest first
  uint64_t next_number = 0;
};

// Visits every frame of a log. With `make_durable` they are saved too, which must happen before
// anything is appended after them: a kill or a failed sync may have left them in the page cache.
Result<ReplayedWal> replay_wal(FileSystem& file_system, const WalName& name, bool make_durable,
                               FrameVisitor visit);

// Removes one file of a log durably; it may be gone already.
Result<> remove_wal_file(LogContext& context, const std::string& path);

class Wal {
 public:
  // It has no open file yet.
  Wal(LogContext& context, WalName name, SyncMode mode, std::chrono::microseconds interval);

  // Opens the first file, after those that are there.
  Result<> start(ReplayedWal earlier);

  // `ReadOnly` while no file is open.
  Result<> append(ByteView frames);

  // The same, but the frames may be kept in memory until `write_deferred`. All that adds to the
  // file or ends it does that first, and fails with it; the frames are then still kept.
  Result<> defer(ByteView frames);
  Result<> write_deferred();

  // Goes on in a new file and returns the paths of those before it, oldest first, which are the
  // caller's to remove. If the new one cannot be opened, nothing changes.
  Result<std::vector<std::string>> rotate();

  // A failure poisons.
  void close();

  const WalName& name() const { return name_; }
  SyncMode mode() const { return mode_; }
  const std::shared_ptr<LogFile>& file() const { return file_; }
  bool has_earlier_files() const { return paths_.size() > 1; }

 private:
  Result<> write(ByteView frames);
  Result<std::shared_ptr<LogFile>> create_next();
  void go_on_in(std::shared_ptr<LogFile> file);

  LogContext& context_;
  const WalName name_;
  const SyncMode mode_;
  const std::chrono::microseconds interval_;

  uint64_t next_number_ = 0;
  std::vector<std::string> paths_;  // since the last rotation; the open file's is the last
  std::shared_ptr<LogFile> file_;
  Bytes deferred_;
  std::optional<IntervalSyncer> syncer_;
};

}  // namespace kelbrant::rivize
