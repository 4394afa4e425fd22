// What a shard owes to one other: the rows of its outbox that lead there. Each of them arrives
// once, however often it is sent, and those of one edge in their order. A row that its target
// rejects is passed over; one that cannot be delivered now is tried again, and holds up those
// behind it.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "cluster/coordinator.h"
#include "cluster/group_proposer.h"
#include "exec/engine.h"
#include "graph/queues/outbox.h"
#include "raft/error.h"

namespace kelbrant::cluster {

// For one thread, but for `next`.
class OutboxDelivery {
 public:
  // So many delivered rows are kept, so that those that came too early can be sent again.
  static constexpr uint64_t kRepairHorizon = 1024;

  // Begins at the row `next`.
  OutboxDelivery(std::shared_ptr<exec::Engine> source,
                 std::shared_ptr<const Coordinator> coordinator,
                 std::shared_ptr<GroupProposer> proposer, uint32_t target, uint64_t next)
      : source_(std::move(source)),
        coordinator_(std::move(coordinator)),
        proposer_(std::move(proposer)),
        target_(target),
        next_(next) {}

  // All that the target is to get of the rows before this one, it has got.
  uint64_t next() const { return next_; }

  // Delivers the rows before `end`, for as long as this node leads the source.
  raft::Outcome<> drain(uint64_t end);

  // Brings delivered edges to the target if they are missing there although their ends are not, and
  // removes those that should be gone. Looks only at what was delivered before the last call.
  raft::Outcome<> repair();
  // Whether a repair would find all as it was.
  bool is_settled() const { return state() == repaired_; }

 private:
  std::vector<uint64_t> state() const;
  raft::Outcome<> deliver_all(std::span<const graph::OutboxRow> rows);
  raft::Outcome<> deliver(const graph::OutboxRow& row);
  // False for a row that the target rejects.
  raft::Outcome<bool> send(const graph::OutboxRow& row, Bytes request_id);
  bool is_at_fault(const pb::EffectsBatch& batch) const;
  graph::Result<bool> is_up_to_date(const graph::OutboxRow& row) const;

  const std::shared_ptr<exec::Engine> source_;
  const std::shared_ptr<const Coordinator> coordinator_;
  const std::shared_ptr<GroupProposer> proposer_;
  const uint32_t target_;

  std::atomic<uint64_t> next_;
  std::set<uint64_t> delivered_;  // rows behind one that is still to be delivered

  // So that an idle cluster costs next to nothing: where the last repair ended, and how far the
  // node's replicas were when all was well.
  uint64_t settled_ = 0;
  std::vector<uint64_t> repaired_;
  std::set<uint64_t> rejected_;  // rows that could not be repaired
};

}  // namespace kelbrant::cluster
