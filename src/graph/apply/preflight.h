// Checks a batch before it is proposed, by trying it out on what the shard holds now, so that one
// that is at fault, or too large, is refused here and never reaches the log. Nothing is written.
// The state machine still decides again, with what other batches have changed meanwhile.

#pragma once

#include <cstdint>

#include "graph/apply/batch.h"

namespace kelbrant::graph {

// The largest batch, encoded.
inline constexpr uint64_t kMaxBatchSize = 16'000'000;

// The batch must have this write origin.
Result<> preflight(StateMachine& machine, const Store& store, uint32_t shard,
                   const pb::EffectsBatch& batch, pb::WriteOrigin origin,
                   Callers callers = Callers::kOne);

}  // namespace kelbrant::graph
