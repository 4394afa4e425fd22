// The threads that turn frozen memtables into level-0 tables, and remove their logs. Several
// generations are written at once, but they are installed strictly in the order of their rotation:
// otherwise a merge could drop a tombstone before the older value that it deletes is in the levels.
// A failure poisons the database, and that generation and all newer ones stay in memory and logs.

#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "base/threads/mutex.h"
#include "base/threads/thread.h"
#include "rivize/engine/catalog.h"
#include "rivize/engine/compactor.h"
#include "rivize/engine/signal.h"
#include "rivize/engine/snapshots.h"
#include "rivize/engine/write_buffer.h"
#include "rivize/error.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

class Flusher {
 public:
  // Raises `room` after each generation.
  Flusher(const Options& options, LogContext& logs, Catalog& catalog, Snapshots& snapshots,
          Compactor& compactor, Signal& room);
  ~Flusher() { stop(); }

  void start();

  // Finishes all submitted generations before it stops the threads.
  void stop() EXCLUDES(mutex_);

  void submit(Generation generation) EXCLUDES(mutex_);

  // Waits for all that was submitted before. Fails if any of its logs is still there.
  Result<> drain() EXCLUDES(mutex_);

 private:
  void run() EXCLUDES(mutex_);
  Result<> flush(const Generation& generation, uint64_t number) EXCLUDES(mutex_);
  Result<> write_tables(const Generation& generation, std::vector<FamilyEdit>& edits);
  Result<> remove_logs();
  void await_turn(uint64_t number) EXCLUDES(mutex_);

  const Options& options_;
  LogContext& logs_;
  Catalog& catalog_;
  Snapshots& snapshots_;
  Compactor& compactor_;
  Signal& room_;

  Mutex mutex_;
  CondVar work_;
  CondVar progress_;
  std::deque<Generation> queue_ GUARDED_BY(mutex_);
  uint64_t started_ GUARDED_BY(mutex_) = 0;   // generations are numbered by this count
  uint64_t finished_ GUARDED_BY(mutex_) = 0;  // it is the turn of the one with this number
  Result<> last_outcome_ GUARDED_BY(mutex_);
  bool stopping_ GUARDED_BY(mutex_) = false;

  // These belong to the thread whose turn it is.
  bool halted_ = false;
  std::vector<std::string> flushed_logs_;  // that are still there

  std::vector<Thread> threads_;
};

}  // namespace kelbrant::rivize
