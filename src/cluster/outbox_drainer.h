// Delivers what a shard owes to others: the copies of edges that lead there, which wait in its
// outbox (graph/queues/outbox.h). Every node has a drainer for each shard it hosts, and that of the
// shard's leader works. Each destination has a delivery of its own (outbox_delivery.h), so that one
// that cannot be reached holds up no other. A new leader sends some rows again.

#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/threads/thread.h"
#include "cluster/outbox_delivery.h"

namespace kelbrant::cluster {

// For one thread.
class OutboxDrainer {
 public:
  OutboxDrainer(std::shared_ptr<exec::Engine> source,
                std::shared_ptr<const Coordinator> coordinator,
                std::shared_ptr<GroupProposer> proposer);

  // One turn of the work, to be called a few times a second: begins what there is to do for each
  // destination that has nothing at work, and waits for none. Every tenth turn also repairs and
  // trims. Says on standard error what keeps a destination from getting its rows.
  void run_once();

  // Until all that was begun has ended. False if something has failed.
  bool wait();

 private:
  struct Destination {
    Destination(const OutboxDrainer& drainer, uint32_t target, uint64_t next)
        : delivery(drainer.source_, drainer.coordinator_, drainer.proposer_, target, next) {}

    OutboxDelivery delivery;
    uint64_t end = 0;  // behind its last row
    std::atomic<bool> is_at_work = false;
    raft::Outcome<> outcome;
    std::string last_failure;
    Thread thread;
  };

  raft::Outcome<> run_turn();
  raft::Outcome<> find_destinations();
  void work_for(Destination& destination, bool repairs);
  raft::Outcome<> note_progress();
  raft::Outcome<> trim();

  const std::shared_ptr<exec::Engine> source_;
  const std::shared_ptr<const Coordinator> coordinator_;
  const std::shared_ptr<GroupProposer> proposer_;

  uint64_t turn_ = 0;
  std::string last_failure_;
  std::optional<uint64_t> watermark_;  // as it was last stored
  uint64_t trimmed_ = 0;               // the watermark of the last trim
  uint64_t seen_ = 0;                  // the destinations of all rows before this one are known
  std::map<uint32_t, Destination> destinations_;
};

}  // namespace kelbrant::cluster
