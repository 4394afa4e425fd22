// What the output of a stage changes in the graph.

#pragma once

#include <vector>

#include "base/bytes.h"
#include "wire/pb/effects.h"

namespace kelbrant::enrich {

struct StageEffects {
  // What the checkpoint keeps for the next stage, in place of what `run` gave.
  Bytes output;
  std::vector<pb::Effect> effects;

  // Appends the effects to those that the batch has already.
  void append_to(pb::EffectsBatch& batch) &&;
};

}  // namespace kelbrant::enrich
