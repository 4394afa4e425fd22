// Queues the dreams that the groups of a shard need: for each kind at most one job in a period, and
// none for a group without a budget.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "dream/jobs.h"
#include "inference/inference_limits.h"

namespace kelbrant::dream {

// For one thread.
class DreamScheduler {
 public:
  DreamScheduler(std::shared_ptr<exec::Engine> engine,
                 std::shared_ptr<const DreamPolicies> policies,
                 std::shared_ptr<inference::InferenceLimits> limits,
                 const Clock& clock = Clock::system());

  // Returns the jobs that it has queued. A group that fails is tried again at the next call.
  std::vector<Uuid16> schedule_once();

 private:
  bool needs_consolidation(const std::string& group_id, uint64_t nodes);

  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<const DreamPolicies> policies_;
  const std::shared_ptr<inference::InferenceLimits> limits_;
  const Clock& clock_;

  // Groups that had too few episodes to consolidate in this period, and with how many nodes they
  // can have enough.
  int64_t period_ = 0;
  std::unordered_map<std::string, uint64_t> enough_nodes_;
};

// The same throughout a period of six hours, so that each job is queued only once, whoever leads.
Uuid16 scheduler_job_uuid(std::string_view group_id, pb::DreamOp op, int64_t now_us);

// Whether the scheduler has queued the job, in this period or the last.
bool is_scheduler_job(const Uuid16& job, std::string_view group_id, pb::DreamOp op, int64_t now_us);

}  // namespace kelbrant::dream
