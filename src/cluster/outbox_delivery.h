// Delivers the rows of a shard's outbox that are for one other shard, the target. Delivery is
// idempotent: a row is applied once, however often it is sent. Rows of one edge keep their order. A
// row that the target rejects is skipped; one that cannot be delivered now is tried again, and
// holds up those behind it.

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

// For one thread, except that any thread may call `next`.
class OutboxDelivery {
 public:
  // How many delivered rows stay in the outbox for `repair`. The target ignores an edge that
  // arrives before the node it leads to, so that edge has to be sent again.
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

  // The target has got all its rows before this one.
  uint64_t next() const { return next_; }

  // Delivers the rows before `end`, for as long as this node leads the source.
  raft::Outcome<> drain(uint64_t end);

  // Sends a delivered row again if its edge is missing on the target although its node exists
  // there, or is still there although deleted. Skips rows that were delivered since the last call.
  raft::Outcome<> repair();
  // Whether nothing has changed since the last repair, so that another would find nothing to do.
  bool is_settled() const { return state() == repaired_; }

 private:
  std::vector<uint64_t> state() const;
  raft::Outcome<> deliver_all(std::span<const graph::OutboxRow> rows);
  raft::Outcome<> deliver(const graph::OutboxRow& row);
  // False for a row that the target rejects.
  raft::Outcome<bool> send(const graph::OutboxRow& row, Bytes request_id);
  Result<bool> is_up_to_date(const graph::OutboxRow& row) const;

  const std::shared_ptr<exec::Engine> source_;
  const std::shared_ptr<const Coordinator> coordinator_;
  const std::shared_ptr<GroupProposer> proposer_;
  const uint32_t target_;

  std::atomic<uint64_t> next_;
  std::set<uint64_t> delivered_;  // rows behind one that is still to be delivered

  // `next_` and `state()` at the last repair. While the state stays the same, repairs are skipped,
  // so that an idle cluster costs next to nothing.
  uint64_t settled_ = 0;
  std::vector<uint64_t> repaired_;
  std::set<uint64_t> rejected_;  // rows that could not be repaired
};

}  // namespace kelbrant::cluster
