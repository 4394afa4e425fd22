// Schedules the episodes of one shard. In each session only the oldest waiting episode can be
// worked on: what a turn means depends on the turns before it.
//
//   sweep                 schedule "stream": every session's next episode moves on
//   ├─ together           extraction, for several sessions of a group in one model call
//   └─ alone              one session, up to the next extraction, which others may share
//   sweep                 schedule "batch"
//   └─ flush_group        all the sessions of a group together, once something calls for it
//
// A sweep hands out what can be begun, and waits for none of it: the next one follows as soon as
// anything is done or comes in, and leaves alone what is still at work.

#pragma once

#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "enrich/scheduling/alarm.h"
#include "enrich/scheduling/lane_threads.h"
#include "enrich/scheduling/schedule.h"
#include "enrich/scheduling/worker.h"
#include "graph/queues/pending.h"

namespace kelbrant::enrich {

// One thread calls it. The pool's own threads go on working between the calls.
class EnrichmentPool {
 public:
  // `alarm` is to ring when new episodes wait.
  EnrichmentPool(std::shared_ptr<EnrichmentWorker> worker, EnrichSettings settings,
                 std::shared_ptr<Alarm> alarm = std::make_shared<Alarm>());

  // Sweeps until some episodes have moved on, and returns how many; 0 once nothing can be worked
  // on. An error keeps no other episode waiting: the first one since the last call is returned.
  Result<uint64_t> poll_once();

  // When the next parked episode can be worked on, as of the last sweep.
  std::optional<int64_t> next_due_us() const { return next_due_us_; }

  const EnrichSettings& settings() const { return settings_; }

 private:
  struct AtWork {
    std::set<std::pair<std::string, Bytes>> sessions;   // with their groups
    std::map<std::string, size_t, std::less<>> groups;  // how many sessions of each
    std::map<std::string, size_t> parties;              // and of each party
    std::set<std::string> new_turns;                    // groups with a PENDING episode at work
  };

  // Returns how much work is running or handed out after it.
  Result<size_t> sweep();
  AtWork recall_work();
  // The episodes that can be worked on, one for each session, in the order in which they should be.
  Result<std::vector<Episode>> leasable_lanes(const AtWork& at_work, int64_t now_us);
  void take_turns(std::vector<Episode>& lanes, const AtWork& at_work) const;
  std::list<LaneWork> stream_work(std::vector<Episode> lanes, const AtWork& at_work);

  void tell_wait(std::span<const Episode> episodes, std::string_view waits_for);

  // The episodes that have moved on.
  struct Progress {
    uint64_t advanced = 0;
    uint64_t batched = 0;  // of them, those that have shared their model calls
  };
  void run(LaneWork& work) EXCLUDES(progress_mutex_);
  // Since the last call, or the first error.
  Result<Progress> take_progress() EXCLUDES(progress_mutex_);
  Result<uint64_t> run_lane(Episode episode);
  void part_long_texts(LaneWork& work);

  struct WaitingGroup {
    std::string id;
    uint64_t pending = 0;  // in all its sessions, also those queued behind `episodes`
    bool has_closed_session = false;
    // Of the episode that is most overdue, or will be first; 0 without a deadline.
    int64_t waited_us = 0;
    int64_t deadline_us = 0;
    std::vector<Episode> episodes;
  };
  Result<std::list<LaneWork>> batch_work(const BatchSchedule& schedule, std::vector<Episode> lanes,
                                         const AtWork& at_work, int64_t now_us);
  Result<std::vector<WaitingGroup>> waiting_groups(const BatchSchedule& schedule,
                                                   std::vector<Episode> lanes, int64_t now_us);
  std::optional<FlushReason> reason_to_flush(const BatchSchedule& schedule,
                                             const WaitingGroup& group) const;
  Result<uint64_t> flush_group(const BatchSchedule& schedule, const LaneWork& work);

  // What the log tells of the sweeps since `poll_once` was called.
  struct Pass {
    std::chrono::nanoseconds sweep{};
    size_t lanes = 0;  // that could be worked on, or were being worked on
    // Of the schedule "batch", in groups:
    size_t flushing = 0;
    std::vector<WaitingGroup> deferred;
  };
  void tell_pass(const Progress& progress, std::chrono::steady_clock::time_point began) const;

  // Moves episodes of one group and state on together. Returns them as they are then: some may have
  // to try again, or have failed. Those that were wiped, replayed or taken over are left out.
  Result<std::vector<Episode>> advance_together(std::span<const Episode> episodes);

  const std::shared_ptr<EnrichmentWorker> worker_;
  const EnrichSettings settings_;
  const std::shared_ptr<Alarm> alarm_;
  graph::PendingLanes lanes_;
  QueueReasons queue_;  // of the sweep under way, for operators
  Pass pass_;
  std::optional<int64_t> next_due_us_;
  std::chrono::nanoseconds rest_{};                       // before the next sweep
  uint64_t begun_ = 0;                                    // units of work, so far
  std::unordered_map<std::string, uint64_t> last_begun_;  // by party: `begun_` at its last work

  // Only for the schedule "batch".
  WaitClock waits_;
  std::unordered_set<std::string> draining_;  // groups that are flushed until they are empty

  Mutex progress_mutex_;
  Progress progress_ GUARDED_BY(progress_mutex_);
  std::optional<Error> error_ GUARDED_BY(progress_mutex_);  // the first

  LaneThreads threads_;
};

}  // namespace kelbrant::enrich
