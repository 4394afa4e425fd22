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
  const auto add = [&](const std::optional<pb::DreamJob>& row,
                       int64_t now_us) -> Result<std::optional<pb::EffectsBatch>> {
    if (row) return std::nullopt;
    if (job.is_scheduled) {
      const auto memory =
          TRY(graph::group_coherence_stats(engine.store(), engine.shard(), job.group_id));
      if (!memory.counters || memory.counters->node_count == 0) return std::nullopt;
    }
    return single_job_batch(engine.shard(),
                            {.job_uuid = job.uuid.to_bytes(),
                             .scope = pb::DreamScope::group_id(job.group_id),
                             .op = job.op,
                             .params = job.params},
                            now_us);
  };
  return change_job(engine, job.uuid, clock, add);
}

pb::EffectsBatch single_job_batch(uint32_t shard, pb::DreamJob job, int64_t now_us) {
  pb::EffectsBatch batch{.shard_id = shard, .created_at_us = now_us};
  Bytes uuid = job.job_uuid;
  batch.effects.push_back(
      pb::Effect::put_dream_job({.job_uuid = std::move(uuid), .job = std::move(job)}));
  return batch;
}

Result<bool> change_job(exec::Engine& engine, const Uuid16& job, const Clock& clock,
                        ChangeJob change) {
  const auto committed = engine.commit(
      exec::CommitMode::kBackground,
      [&](const graph::Store& store, uint32_t shard) -> Result<std::optional<pb::EffectsBatch>> {
        return change(TRY(graph::get_dream_job(store, shard, job)), clock.now_us());
      });
  if (!committed) return fail(commit_failed(committed.error()));
  return committed->has_value();
}

}  // namespace kelbrant::dream
