// What all tables of one database share: the directories in which they may lie, and the caches.
// It is kept alive by its tables, and may be used from any thread.

#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/files/file.h"
#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "rivize/common/striped.h"
#include "rivize/error.h"
#include "rivize/options.h"
#include "rivize/table/cache.h"
#include "rivize/table/table_files.h"

namespace kelbrant::rivize {

// A root directory with a folder for each column family: the database's own, or a named one.
struct Tier {
  std::string name;
  std::string root;
  FileSystem* file_system = nullptr;

  std::string family_dir(std::string_view family) const;
};

// The name by which rules refer to the database's own directory.
inline constexpr std::string_view kHomeTier = "ssd";

class TableStore {
 public:
  // Creates the directories of the tiers.
  static Result<std::shared_ptr<TableStore>> open(const Options& options);
  explicit TableStore(const Options& options);
  ~TableStore() { close(); }

  const Tier& home() const { return tiers_.front(); }
  // The home tier first.
  const std::vector<Tier>& tiers() const { return tiers_; }
  // Among the named tiers; null if there is none.
  const Tier* find_tier(std::string_view name) const;
  // The tier of a table with this name in its record; the home tier if the name is unknown.
  const Tier& resolve(const std::optional<std::string>& tier) const;

  const Clock& clock() const { return clock_; }

  uint64_t block_cache_hits() const { return block_hits_.sum(); }
  uint64_t block_cache_misses() const { return block_misses_.sum(); }

  // If the process is out of descriptors, the cached ones are closed to make room.
  IoResult<std::unique_ptr<File>> open_file(FileSystem& file_system, const std::string& path,
                                            OpenMode mode);
  void close_cached_files() { files_.clear(); }

  // Has the owner of the database told, once for each file.
  void report_damage(const std::string& path, const Error& error) EXCLUDES(mutex_);

  // Starts the thread that deletes the files of discarded tables. Without it, a reader or commit
  // that drops a table's last reference has to wait for that.
  void start_remover();
  // Waits until that thread has deleted all of them.
  void await_removals() EXCLUDES(mutex_);

  // Called before the directory is unlocked. Finishes the removals, and closes all descriptors,
  // though a table that is read again opens its own. Later, no file is deleted any more: another
  // process may have created a new one of that name.
  void close() EXCLUDES(mutex_);

  // Whether this file belongs to a discarded table, and is still there.
  bool awaits_removal(const std::string& klog_path) const EXCLUDES(mutex_);

 private:
  friend class Table;

  void schedule_removal(const TableFiles& files) EXCLUDES(mutex_);
  void remove_if_scheduled(const TableFiles& files) EXCLUDES(mutex_);
  void run_remover() EXCLUDES(mutex_);

  std::vector<Tier> tiers_;
  const Clock& clock_;

  const std::function<void(const std::string& path, const Error&)> on_damaged_file_;

  const bool caches_blocks_;
  Cache blocks_;  // outlives the indexes, which own its slots
  Cache indexes_;
  Cache files_;
  StripedCounter block_hits_;
  StripedCounter block_misses_;

  mutable Mutex mutex_;
  std::set<std::string> awaiting_removal_ GUARDED_BY(mutex_);  // paths of key files
  std::set<std::string> damaged_ GUARDED_BY(mutex_);
  bool has_remover_ GUARDED_BY(mutex_) = false;
  bool closed_ GUARDED_BY(mutex_) = false;
  std::deque<TableFiles> removals_ GUARDED_BY(mutex_);  // the first is under way
  CondVar removals_changed_;
  Thread remover_;
};

}  // namespace kelbrant::rivize
