// A storage that lives in memory, for simulations and benchmarks. A copy is a second disk with the
// same content. Its writes trust the caller, and abort where a real storage would refuse.

#pragma once

#include <cstdint>
#include <deque>
#include <utility>
#include <vector>

#include "raft/core/storage.h"
#include "raft/core/types.h"

namespace kelbrant::raft::core {

class MemoryStorage : public Storage {
 public:
  // The storage of a new member that is started with these peers.
  explicit MemoryStorage(std::vector<NodeId> voters) { state_.conf.voters = std::move(voters); }

  StorageResult<InitialState> initial_state() override { return state_; }
  StorageResult<std::vector<Entry>> entries(Index low, Index high, uint64_t max_bytes) override;
  StorageResult<Term> term(Index index) override;
  StorageResult<Index> first_index() override { return base() + 1; }
  StorageResult<Index> last_index() override { return last(); }
  StorageResult<Snapshot> snapshot(Index request_index) override;

  void set_hard_state(const HardState& hard_state) { state_.hard_state = hard_state; }
  void set_conf_state(ConfState conf) { state_.conf = std::move(conf); }
  // Replaces all entries from the first new one's index on.
  void append(std::vector<Entry> entries);
  // Keeps a snapshot of this member's own, and drops the entries that it covers.
  void compact(Snapshot snapshot);
  // Replaces the log and the configuration by a snapshot from the leader.
  void install(Snapshot snapshot, Term doubt = 0);
  // Empties a log that lacks entries, and continues it behind this state, of which no snapshot is
  // kept.
  void start_anew(SnapshotMeta behind, Term highest);
  bool is_in_doubt() { return *term(last()) <= state_.hard_state.doubt; }
  void put_in_doubt(Term highest) { state_.hard_state = after_loss(state_.hard_state, highest); }
  // Whether the log has a beginning that no snapshot stands for.
  bool lacks_snapshot() const { return base() > 0 && is_lost_; }
  void lose_snapshot() { is_lost_ = true; }

 private:
  Index base() const { return snapshot_.meta.index; }
  Index last() const { return base() + entries_.size(); }

  InitialState state_;
  Snapshot snapshot_;
  bool is_lost_ = false;
  std::deque<Entry> entries_;
};

}  // namespace kelbrant::raft::core
