// Candidates for triggers: what a committed batch adds to the graph, with its embedding, for
// clients that wait to hear of a subject.

#pragma once

#include <cstdint>
#include <vector>

#include "enrich/error.h"
#include "graph/acl.h"
#include "graph/types.h"
#include "inference/model/backend.h"
#include "wire/pb/effects.h"

namespace kelbrant::enrich {

struct TriggerCandidate {
  graph::RecordAccess access;  // of the element
  inference::Embedding embedding;
  graph::Uuid16 element;
  bool immediate = false;  // does not wait for the next round: a disputed fact
};

// Any thread may signal. It must not block for long.
class TriggerCandidateSink {
 public:
  virtual ~TriggerCandidateSink() = default;

  // Asked first, as finding candidates costs reads.
  virtual bool has_subscribers() const = 0;
  virtual void signal(TriggerCandidate candidate) = 0;
};

// The entities whose names a committed batch has embedded, and the facts that it says are disputed.
Result<std::vector<TriggerCandidate>> extract_trigger_candidates(const graph::Store& store,
                                                                 uint32_t shard,
                                                                 const pb::EffectsBatch& batch);

void signal_triggers(TriggerCandidateSink& sink, const graph::Store& store, uint32_t shard,
                     const pb::EffectsBatch& batch);

}  // namespace kelbrant::enrich
