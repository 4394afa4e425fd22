// The second half of a commit: it is in the log and the memtables, and now waits to become visible.
// The visible sequence moves only forwards and only over what is as durable as its log's mode
// demands. Whoever waits while no sync is running runs one, for all that was written so far.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/mutex.h"
#include "rivize/engine/lane.h"
#include "rivize/engine/signal.h"
#include "rivize/error.h"
#include "rivize/log/log_file.h"
#include "rivize/log/poison.h"
#include "rivize/striped.h"

namespace kelbrant::rivize {

class Publisher {
 public:
  explicit Publisher(const Poison& poison) : poison_(poison) {}

  const std::atomic<uint64_t>& visible_seq() const { return visible_seq_; }

  // Everything up to `last_seq` is written, the newest of it to these lanes. Calls come in the
  // order of their numbers.
  void submit(uint64_t last_seq, std::span<Lane* const> lanes) EXCLUDES(mutex_);

  // Returns once a submitted sequence is visible, or never will be. From any thread.
  Result<> await(uint64_t seq) EXCLUDES(mutex_);

 private:
  void sync_and_publish() EXCLUDES(mutex_);

  const Poison& poison_;
  alignas(kCacheLine) std::atomic<uint64_t> visible_seq_ = 0;

  alignas(kCacheLine) Mutex mutex_;
  uint64_t submitted_seq_ GUARDED_BY(mutex_) = 0;
  std::vector<std::shared_ptr<LogFile>> unsynced_ GUARDED_BY(mutex_);

  std::atomic<bool> syncing_ = false;
  std::vector<std::shared_ptr<LogFile>> being_synced_;  // belongs to whoever set `syncing_`
  std::atomic<uint64_t> failed_through_ = 0;            // what the failed sync was for; 0 if none
  Signal sync_ended_;
};

}  // namespace kelbrant::rivize
