#include "dream/jobs.h"

#include <utility>

#include <fmt/core.h>

#include "graph/learning/coherence.h"

namespace kelbrant::dream {

Result<bool> enqueue(exec::Engine& engine, const DreamPolicies& policies, const NewDreamJob& job,
                     const Clock& clock) {
  if (TRY(policies.find(job.group_id)).is_immutable) {
    return fail(Error(
        Error::kFailedPrecondition,
        fmt::format("dream scope group:{} is immutable (dream_policy: immutable)", job.group_id)));
  }
  const auto add = [&](exec::Batch& batch, const std::optional<pb::DreamJob>& row) -> Result<> {
    if (row) return {};
    if (job.is_scheduled) {
      const auto memory =
          TRY(graph::group_coherence_stats(engine.store(), engine.shard(), job.group_id));
      if (!memory.counters || memory.counters->node_count == 0) return {};
    }
    batch.add(put_job({.job_uuid = job.uuid.to_bytes(),
                       .scope = pb::DreamScope::group_id(job.group_id),
                       .op = job.op,
                       .params = job.params}));
    return {};
  };
  return change_job(engine, job.uuid, clock, add);
}

pb::Effect put_job(pb::DreamJob job) {
  Bytes uuid = job.job_uuid;
  return pb::Effect::put_dream_job({.job_uuid = std::move(uuid), .job = std::move(job)});
}

Result<bool> change_job(exec::Engine& engine, const Uuid16& job, const Clock& clock,
                        ChangeJob change) {
  const auto committed =
      engine.commit(exec::CommitMode::kBackground, [&](exec::Batch& batch) -> Result<> {
        batch.created_at_us = clock.now_us();
        return change(batch, TRY(graph::get_dream_job(batch.at.store, batch.at.shard, job)));
      });
  if (!committed) return fail(commit_failed(committed.error()));
  return committed->has_value();
}

}  // namespace kelbrant::dream
