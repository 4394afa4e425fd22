// The second half of a commit: once it is in the log and the memtables, makes it as durable as the
// log's sync mode demands, and then visible. Commits share fsyncs, in numbered rounds: a round
// covers all that was written before it began, and is run by one of the commits that wait for it.

#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/threads/mutex.h"
#include "rivize/common/striped.h"
#include "rivize/engine/signal.h"
#include "rivize/engine/write_buffer.h"
#include "rivize/error.h"
#include "rivize/log/log_file.h"
#include "rivize/log/poison.h"

namespace kelbrant::rivize {

class Publisher {
 public:
  explicit Publisher(const Poison& poison) : poison_(poison) {}

  const std::atomic<uint64_t>& visible_seq() const { return visible_seq_; }

  // Everything up to `last_seq` is written, the newest of it to `buffers`. Returns the round that
  // will make it visible; 0 if it already is. To be called in the order of the sequences.
  uint64_t submit(uint64_t last_seq, std::span<WriteBuffer* const> buffers) EXCLUDES(mutex_);

  // Returns once the round has ended, or failed. From any thread.
  Result<> await(uint64_t round) EXCLUDES(mutex_);

 private:
  void run(uint64_t round) EXCLUDES(mutex_);
  Signal& signal_of(uint64_t round) { return round_signals_[round % 2]; }

  const Poison& poison_;
  alignas(kCacheLine) std::atomic<uint64_t> visible_seq_ = 0;

  alignas(kCacheLine) Mutex mutex_;
  uint64_t submitted_seq_ GUARDED_BY(mutex_) = 0;
  std::vector<std::shared_ptr<LogFile>> unsynced_ GUARDED_BY(mutex_);
  Result<> failure_ GUARDED_BY(mutex_);  // of the failed round

  std::atomic<uint64_t> begun_ = 0;  // rounds; written under the mutex
  std::atomic<uint64_t> ended_ = 0;
  std::atomic<uint64_t> failed_round_ = 0;  // it never ends; 0 if there is none

  // For the running round and the next, so that its end does not wake all who wait for the next.
  std::array<Signal, 2> round_signals_;
};

}  // namespace kelbrant::rivize
