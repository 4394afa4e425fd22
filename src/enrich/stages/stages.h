// What a turn goes through to become part of the graph. Each stage leads from one state of the
// episode's checkpoint to the next, in two halves:
//
//   run     reads, searches and asks the models. It writes nothing.
//   write   changes the graph as the output means for it, inside the write gate.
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
//   INVALIDATED           embeds facts, asks what they contradict    their vectors, ends, conflicts
//   COMMITTED             embeds names                               their vectors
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
#include "enrich/stages/answered.h"
#include "enrich/stages/reviews.h"
#include "enrich/stages/stage_runner.h"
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
  // "I" always means the entity "the user"; otherwise the speaker, if the turn names one.
  bool has_subject = false;
};

struct TemporalStage {
  size_t earlier_turns = 4;  // a date is seldom told long before
  size_t max_candidates = 8;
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

// The stages of one shard.
class Stages final : public StageRunner {
 public:
  // The backend serves the model of each request's role. Prompts and roles are taken as they are
  // when a stage runs.
  Stages(std::shared_ptr<exec::Engine> engine, std::shared_ptr<inference::InferenceBackend> backend,
         std::shared_ptr<const inference::PromptRegistry> prompts,
         std::shared_ptr<const inference::SharedRoleRegistry> roles,
         StageConfiguration configuration);

  Result<std::vector<Result<Bytes>>> run(pb::EnrichState target, std::span<const Episode> episodes,
                                         const inference::CallOptions& options) const override;
  Result<bool> is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                        const inference::CallOptions& options) const override;
  Result<Bytes> write(exec::GraphChanges& changes, pb::EnrichState target, const Episode& episode,
                      Bytes output) const override;

 private:
  Result<std::vector<Result<Bytes>>> run_group(pb::EnrichState target,
                                               std::span<const Episode> episodes,
                                               const inference::CallOptions& options) const;

  const std::shared_ptr<exec::Engine> engine_;
  const std::shared_ptr<inference::InferenceBackend> backend_;
  const std::shared_ptr<const inference::PromptRegistry> prompts_;
  const std::shared_ptr<const inference::SharedRoleRegistry> roles_;
  const StageConfiguration configuration_;
  mutable Answered answered_;
};

}  // namespace kelbrant::enrich
