// Runs the dream jobs of one shard, a step at a time:
//
//   lease     claims the job, so that a new leader leaves it alone until the step is done
//   compute   the operation reads, and asks the model; nothing is written (stage.h)
//   commit    writes what it has found, together with the new state of the job
//
// The job's row is read again inside the write gate for every batch. If it is gone, finished, or
// leased by another node, the group was wiped or the job taken over meanwhile: then nothing is
// written. So nothing that was derived from a wiped group outlives the wipe.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "base/clock.h"
#include "base/debug_sink.h"
#include "base/threads/mutex.h"
#include "dream/jobs.h"
#include "dream/stage.h"
#include "inference/inference_limits.h"
#include "inference/prompts/registry.h"
#include "inference/role_backend.h"
#include "settings/catalog.h"

namespace kelbrant::dream {

struct DreamCollaborators {
  std::string node_id;  // the holder of its leases
  std::shared_ptr<exec::Engine> engine;
  DreamStages stages;
  std::shared_ptr<const DreamPolicies> policies;
  std::shared_ptr<const inference::SharedRoleRegistry> roles;
  std::shared_ptr<const inference::ReplicatedConfigVersion> model_config;  // may be missing
  std::shared_ptr<const inference::PromptRegistry> prompts;
  std::shared_ptr<inference::InferenceLimits> limits;
  std::shared_ptr<DebugSink> debug_sink = noop_sink();
  const Clock* clock = &Clock::system();
  std::stop_token stop;  // ends model calls
};

// These wait for a model, which can take long.
bool asks_model(pb::DreamOp op);

// Any number of threads may use it, each for other jobs.
class DreamWorker {
 public:
  static constexpr int64_t kLeaseUs = settings::constant("dream.lease_ttl_us");

  explicit DreamWorker(DreamCollaborators collaborators);

  // One step. Returns the job's state after it, or nothing if the job was taken away. A step that
  // fails is noted in the job's row and is no error to the caller: errors are for what keeps this
  // node from working on the shard at all.
  Result<std::optional<pb::DreamState>> advance_once(const Uuid16& job);

  const DreamCollaborators& with() const { return with_; }

 private:
  // The state of a job, or nothing if it was taken away.
  using Moved = std::optional<pb::DreamState>;

  // `job` is the row as `lease` has returned it, and counts the tokens that the step spends.
  Result<std::optional<pb::DreamJob>> lease(const Uuid16& job) const;
  Result<DreamPlan> compute(pb::DreamJob& job);
  Result<std::optional<Dreamer>> dreamer_for(pb::DreamJob& job, const std::string& group_id) const;
  Result<Moved> commit(const pb::DreamJob& job, const DreamPlan& plan, uint64_t& mutations) const;
  Result<bool> take_back_attempt(const pb::DreamJob& job) const;
  Result<Moved> record_failure(const pb::DreamJob& job, const Error& error) const;

  void alert_if_over_budget(const pb::DreamJob& job, const std::string& group_id)
      EXCLUDES(alerts_mutex_);

  const DreamCollaborators with_;
  const inference::SharedBackend backend_;  // whichever model has the role at each call

  Mutex alerts_mutex_;
  // The groups that were over budget in their last step.
  std::set<std::string> budget_alerts_ GUARDED_BY(alerts_mutex_);
};

}  // namespace kelbrant::dream
