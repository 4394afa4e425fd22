// What the output of a stage changes in the graph. It is worked out inside the write gate, from the
// records as they are by then: others may have written since the stage ran. So there is no model
// call, search or embedding here.

#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.h"
#include "enrich/error.h"
#include "enrich/transitions.h"
#include "graph/schema.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::enrich {

struct StageEffects {
  // What the checkpoint keeps for the next stage, in place of what `run` gave.
  Bytes output;
  std::vector<pb::Effect> effects;
  graph::SchemaRegistry::Assignments interned;
  graph::SchemaRegistry::Assignments interned_etypes;

  // Behind what the batch has already.
  void append_to(pb::EffectsBatch& batch) &&;
};

// `episode` has its checkpoint as it is under the gate, still in the state before `target`.
Result<StageEffects> stage_effects(const graph::Store& store, uint32_t shard,
                                   pb::EnrichState target, const Episode& episode, Bytes output,
                                   int64_t now_us);

}  // namespace kelbrant::enrich
