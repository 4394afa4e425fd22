// What a turn goes through to become part of the graph. Each stage leads from one state of the
// episode's checkpoint to the next, in two halves:
//
//   Stages::run     reads, searches and asks the models. It writes nothing.
//   stage_effects   says, inside the write gate, what the output means for the graph as it is by
//                   then (effects.h).
//
// What is between them, such as leases and retries, is the worker's.
//
//   to state              run                                        writes
//   CONTEXT_RETRIEVED     finds similar episodes                     the episode's node
//   ENTITIES_EXTRACTED    asks who and what the turn is about
//   ENTITIES_RESOLVED     asks which of them the graph has already   entities and their mentions
//   FACTS_EXTRACTED       asks what the turn says about them
//   FACTS_DEDUPED
//   TEMPORAL_EXTRACTED    asks since when and until when it holds    the facts
//   INVALIDATED           asks what it contradicts                   the ends of facts, conflicts
//   COMMITTED             embeds names and facts                     vectors
//   COMMUNITY_DIRTY       asks the reviewers                         reviews
//   ENRICHED

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "enrich/error.h"
#include "enrich/stages/reviews.h"
#include "enrich/transitions.h"
#include "exec/engine.h"
#include "inference/model/backend.h"
#include "inference/prompts/registry.h"
#include "inference/role_registry.h"

namespace kelbrant::enrich {

struct ExtractionStages {
  size_t earlier_turns = 8;  // that the models see, to understand the turn
};

struct ResolutionStage {
  float min_similarity = 0.5F;  // of the names' vectors
  size_t max_candidates = 8;
  // Whoever says "I" is the entity "the user". Otherwise it is the speaker, if a turn names one.
  bool has_subject = false;
};

struct TemporalStage {
  size_t earlier_turns = 8;
  size_t max_candidates = 8;
  float min_similarity = 0.5F;  // of the facts' vectors
  uint32_t propagation_hops = 2;
};

struct ReviewStage {
  std::shared_ptr<const ReviewerRegistry> reviewers;  // none: nobody reviews
};

struct StageConfiguration {
  ExtractionStages extraction = {};
  ResolutionStage resolution = {};
  TemporalStage temporal = {};
  ReviewStage review = {};
};

// The stages of one shard. Any thread may use them.
class Stages {
 public:
  // The backend serves the model of each request's role. Prompts and roles are taken as they are
  // when a stage runs.
  Stages(std::shared_ptr<exec::Engine> engine, std::shared_ptr<inference::InferenceBackend> backend,
         std::shared_ptr<const inference::PromptRegistry> prompts,
         std::shared_ptr<const inference::SharedRoleRegistry> roles,
         StageConfiguration configuration);

  // The output of the stage that leads to `target` for each of the episodes, which are all in the
  // state before it. Those of one group share the model calls; no call has texts of two groups. An
  // error may be due to a single episode: the others then succeed without it.
  Result<std::vector<Bytes>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                 const inference::CallOptions& options = {}) const;

  // Whether others have since written what `run` would have asked about. Only resolution and
  // invalidation depend on that. It searches, and asks no model but the embedder.
  Result<bool> is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                        const inference::CallOptions& options = {}) const;

 private:
  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<inference::InferenceBackend> backend_;
  const std::shared_ptr<const inference::PromptRegistry> prompts_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const StageConfiguration configuration_;
};

}  // namespace kelbrant::enrich
