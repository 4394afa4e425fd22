// Group commit, through which every write goes. Commits queue up; one of their threads becomes the
// leader, takes the whole queue and, under the commit lock, validates each commit, gives it
// sequence numbers, writes all frames to the log at once and puts the records into the memtables.
// So log and memtables have one order, and many small commits cost one system call. Each commit
// then waits until the `Publisher` has made it visible.

#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/threads/mutex.h"
#include "rivize/engine/flusher.h"
#include "rivize/engine/publisher.h"
#include "rivize/engine/record_set.h"
#include "rivize/engine/signal.h"
#include "rivize/engine/throttle.h"
#include "rivize/engine/view.h"
#include "rivize/engine/write_buffer.h"
#include "rivize/error.h"
#include "rivize/log/poison.h"
#include "rivize/table/table_store.h"

namespace kelbrant::rivize {

struct Commit {
  const RecordSet& writes;  // not empty
  const RecordSet& reads;
  // If set, the commit fails when a key of either set has a version above it.
  std::optional<uint64_t> unchanged_since;
  bool deferrable = false;  // its frame may wait in memory for a later write
};

// May be used from any thread.
class CommitPipeline {
 public:
  // `room` is raised when a buffer's backlog or a family's level 0 shrinks, and by the poison.
  CommitPipeline(TableStore& store, Poison& poison, Signal& room, CurrentView& view,
                 Publisher& publisher, Flusher& flusher);

  // Before the first commit: the highest sequence that recovery found.
  void resume_after(uint64_t seq) EXCLUDES(mutex_);

  // Returns when the commit is visible.
  Result<> commit(const Commit& commit) EXCLUDES(mutex_);

  Result<> write_deferred(std::span<WriteBuffer* const> buffers) EXCLUDES(mutex_);

  // Makes what the buffers' logs hold durable, without holding up commits.
  Result<> sync(std::span<WriteBuffer* const> buffers) EXCLUDES(mutex_);

  // Hands the buffers' memtables to the flusher, full or not.
  Result<> rotate(std::span<WriteBuffer* const> buffers) EXCLUDES(mutex_);

  // Does the same where it can, and then closes the buffers' logs in any case.
  void close(std::span<WriteBuffer* const> buffers) EXCLUDES(mutex_);

 private:
  struct Ticket;

  Result<> admit(Ticket& ticket);
  void search_ahead(Ticket& ticket);
  void take_turn(Ticket& ticket) EXCLUDES(mutex_);
  void serve_queue() EXCLUDES(mutex_);

  void serve_group(std::span<Ticket* const> group) REQUIRES(mutex_);
  Result<> validate(const Commit& commit) REQUIRES(mutex_);
  Result<bool> changed(const FamilyRecord& used, uint64_t since, const View& view) REQUIRES(mutex_);
  void stage(const Ticket& ticket, uint64_t first_seq) REQUIRES(mutex_);
  Result<> write_staged() REQUIRES(mutex_);
  void insert_accepted() REQUIRES(mutex_);
  Result<> rotate_buffer(WriteBuffer& buffer) REQUIRES(mutex_);

  TableStore& store_;
  Poison& poison_;
  Signal& room_;
  Throttle throttle_{room_, poison_};
  CurrentView& view_;
  Publisher& publisher_;
  Flusher& flusher_;

  alignas(kCacheLine) std::atomic<Ticket*> queue_ = nullptr;  // the newest first
  alignas(kCacheLine) std::atomic<bool> leading_ = false;
  Signal turn_ended_;

  alignas(kCacheLine) Mutex mutex_;  // the commit lock; it also guards all buffers
  uint64_t last_seq_ GUARDED_BY(mutex_) = 0;
  std::vector<Ticket*> taken_ GUARDED_BY(mutex_);
  std::vector<Ticket*> accepted_ GUARDED_BY(mutex_);     // of the group at hand
  std::vector<WriteBuffer*> staged_ GUARDED_BY(mutex_);  // the buffers that it writes to
  PutBatch puts_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::rivize
