// The queue of a shard's dream jobs: background passes over the memory of one group. A job is one
// row, which is at once its place in the queue and the record of how it went:
//
//   PENDING → DONE                  most operations take one step
//   PENDING → RUNNING → … → DONE    or several
//   any of them → FAILED            after the fifth failure in a row
//
// The shard's leader works on it (worker.h). To queue a job, and to read its state:
//
//   const Uuid16 job = storage::random_uuid();
//   TRY(enqueue(engine, policies, {.uuid = job, .group_id = "g1", .op = pb::DreamOp::kDecay}));
//   const auto row = TRY(graph::get_dream_job(engine.store(), engine.shard(), job));
//
// A job cannot be cancelled. It is deleted when its group is wiped.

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
  // Queued by the scheduler, not by a client. Dropped if the group is wiped before the commit.
  bool is_scheduled = false;
};

// Returns once the job is durable, or false if there is a job with this uuid already, whatever its
// state. Fails with `kFailedPrecondition` if dreams may not change the group's memory.
Result<bool> enqueue(exec::Engine& engine, const DreamPolicies& policies, const NewDreamJob& job,
                     const Clock& clock = Clock::system());

// --- For the worker ---

// Stores the row.
pb::Effect put_job(pb::DreamJob job);

// Inside the write gate, gives the job's stored row, if there is one, to `change`, and commits what
// this adds to the batch. False if it adds nothing.
using ChangeJob = FunctionRef<Result<>(exec::Batch& batch, std::optional<pb::DreamJob> row)>;
Result<bool> change_job(exec::Engine& engine, const Uuid16& job, const Clock& clock,
                        ChangeJob change);

}  // namespace kelbrant::dream
