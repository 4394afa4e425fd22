// Finds the episodes of one shard that can be worked on, and has them worked on. In each session
// that is the oldest episode that waits: what a turn means depends on those before it.
//
//   sweep                 schedule "stream": every session's next episode moves on
//   ├─ together           extraction, for several sessions of a group in one model call
//   └─ alone              the other stages, as far as they lead without another extraction
//   sweep                 schedule "batch"
//   └─ flush_group        all the sessions of a group together, once something calls for it

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "enrich/scheduling/lane_threads.h"
#include "enrich/scheduling/schedule.h"
#include "enrich/scheduling/worker.h"
#include "graph/queues/pending.h"

namespace kelbrant::enrich {

// For one thread. It has helpers of its own, which have stopped when a call returns.
class EnrichmentPool {
 public:
  EnrichmentPool(std::shared_ptr<EnrichmentWorker> worker, EnrichSettings settings);

  // How many episodes have moved on. The first error of any is returned after all have had their
  // turn; what was committed stays so.
  Result<uint64_t> poll_once();

  // When the next parked episode can be worked on, as of the last sweep.
  std::optional<int64_t> next_due_us() const { return next_due_us_; }

  const EnrichSettings& settings() const { return settings_; }

 private:
  // One a session, in the order in which they are to be worked on.
  Result<std::vector<Episode>> leasable_lanes(int64_t now_us);

  // `sweep_ms`: how long it took to find the lanes.
  Result<uint64_t> run_stream(std::vector<Episode> lanes, int64_t sweep_ms);
  Result<uint64_t> run_lane(Episode episode);

  struct WaitingGroup {
    std::string id;
    uint64_t pending = 0;  // in all its sessions, also behind the episodes below
    bool has_closed_session = false;
    // Of the episode that is most overdue, or will be first; 0 without a deadline.
    int64_t waited_us = 0;
    int64_t deadline_us = 0;
    std::vector<Episode> episodes;
  };
  Result<uint64_t> run_batch_pass(const BatchSchedule& schedule, std::vector<Episode> lanes,
                                  int64_t now_us, int64_t sweep_ms);
  Result<std::vector<WaitingGroup>> waiting_groups(const BatchSchedule& schedule,
                                                   std::vector<Episode> lanes, int64_t now_us);
  std::optional<FlushReason> reason_to_flush(const BatchSchedule& schedule,
                                             const WaitingGroup& group) const;
  Result<uint64_t> flush_group(const BatchSchedule& schedule, const std::string& group_id,
                               FlushReason reason, std::vector<Episode> episodes);

  // Moves episodes of one group and state on together. Those that have moved are returned.
  Result<std::vector<Episode>> advance_together(std::span<const Episode> episodes);

  using Unit = FunctionRef<Result<uint64_t>(size_t unit)>;
  Result<uint64_t> run_units(size_t units, Unit run);

  const std::shared_ptr<EnrichmentWorker> worker_;
  const EnrichSettings settings_;
  LaneThreads threads_;
  graph::PendingLanes lanes_;
  std::optional<int64_t> next_due_us_;

  // Of the schedule "batch".
  WaitClock waits_;
  std::unordered_set<std::string> draining_;  // flushed until nothing of theirs waits
  InFlightFlushes flushes_;
};

}  // namespace kelbrant::enrich
