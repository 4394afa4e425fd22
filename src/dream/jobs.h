// The queue of a shard's dream jobs: passes over the memory of one group that nobody waits for. A
// job is one row, which is at once its place in the queue and the record of how it went:
//
//   PENDING → DONE                  most operations take one step
//   PENDING → RUNNING → … → DONE    or several
//   any of them → FAILED            after the fifth failure in a row
//
// Whoever leads the shard works on it (worker.h). To queue one and to see how it fares:
//
//   const Uuid16 job = storage::random_uuid();
//   TRY(enqueue(engine, policies, {.uuid = job, .group_id = "g1", .op = pb::DreamOp::kDecay}));
//   const auto row = TRY(graph::get_dream_job(engine.store(), engine.shard(), job));
//
// Nobody takes a job back; it is gone when its group is wiped.

#pragma once

#include <optional>
#include <string>

#include "base/clock.h"
#include "base/function_ref.h"
#include "dream/error.h"
#include "dream/policy.h"
#include "exec/engine.h"
#include "graph/queues/dream_jobs.h"
#include "graph/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::dream {

using graph::Uuid16;

struct NewDreamJob {
  Uuid16 uuid;
  std::string group_id;
  pb::DreamOp op{};
  Bytes params = {};  // kept with the job; no operation has any yet
  // Nobody has asked for it. It is dropped if the group was wiped while it waited for the gate.
  bool is_scheduled = false;
};

// Returns once the job is durable, or false if there is one of this uuid already, whatever has
// become of it. Fails with `kImmutable` if the group's memory may not be changed.
Result<bool> enqueue(exec::Engine& engine, const DreamPolicies& policies, const NewDreamJob& job,
                     const Clock& clock = Clock::system());

// --- For the worker ---

// The batch that stores the row and does nothing else.
pb::EffectsBatch single_job_batch(uint32_t shard, pb::DreamJob job, int64_t now_us);

// Commits what is made of a job's row as it is stored, if there is one, inside the write gate.
// False if that is nothing.
using ChangeJob = FunctionRef<exec::Result<std::optional<pb::EffectsBatch>>(
    std::optional<pb::DreamJob> row, int64_t now_us)>;
Result<bool> change_job(exec::Engine& engine, const Uuid16& job, const Clock& clock,
                        ChangeJob change);

}  // namespace kelbrant::dream
