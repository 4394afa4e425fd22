// Delivers what a shard owes to others: the copies of edges that lead there, which wait in its
// outbox (graph/queues/outbox.h). Every node has a drainer for each shard it hosts, and that of the
// shard's leader works. Each row arrives once, however often it is sent; a new leader sends some of
// them again.
//
// The rows of one edge arrive in their order. A row that its target rejects is passed over. One
// that cannot be delivered now is tried again, and holds up those behind it.

#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "cluster/coordinator.h"
#include "cluster/group_proposer.h"
#include "exec/engine.h"
#include "graph/queues/outbox.h"
#include "raft/error.h"

namespace kelbrant::cluster {

// For one thread.
class OutboxDrainer {
 public:
  // So many delivered rows are kept, so that those that came too early can be sent again.
  static constexpr uint64_t kRepairHorizon = 1024;

  OutboxDrainer(std::shared_ptr<exec::Engine> source,
                std::shared_ptr<const Coordinator> coordinator,
                std::shared_ptr<GroupProposer> proposer);

  // One turn of the work, to be called a few times a second. Every tenth also repairs and trims.
  // Says on standard error what keeps it from going on.
  void run_once();

  // The steps of a turn. On a node that does not lead the shard they do nothing.

  // Delivers all that waits.
  raft::Outcome<> drain_once();

  // Brings delivered edges to their targets' shards if they are missing there although their
  // targets are not, and removes those that should be gone. Looks only at what was delivered before
  // the last call.
  raft::Outcome<> repair_once();

  // Removes old rows on all replicas.
  raft::Outcome<> trim_once();

 private:
  raft::Outcome<> deliver(const graph::OutboxRow& row);
  raft::Outcome<> deliver_all(std::span<const graph::OutboxRow> rows, uint64_t& next);
  // False for a row that its target rejects.
  raft::Outcome<bool> send(const graph::OutboxRow& row, Bytes request_id);
  bool is_at_fault(const pb::EffectsBatch& batch) const;
  graph::Result<bool> is_up_to_date(const graph::OutboxRow& row) const;

  const std::shared_ptr<exec::Engine> source_;
  const std::shared_ptr<const Coordinator> coordinator_;
  const std::shared_ptr<GroupProposer> proposer_;

  uint64_t turn_ = 0;
  std::set<uint64_t> delivered_;  // rows behind one that is still to be delivered

  // So that an idle cluster costs next to nothing: watermarks of the last repair and the last trim,
  // and how far the node's replicas were when all was well.
  uint64_t settled_ = 0;
  uint64_t trimmed_ = 0;
  std::vector<uint64_t> repaired_;
  std::set<uint64_t> rejected_;  // rows that could not be repaired
  std::string last_failure_;
};

}  // namespace kelbrant::cluster
