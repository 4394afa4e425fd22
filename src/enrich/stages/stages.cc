#include "enrich/stages/stages.h"

#include <map>
#include <string>
#include <utility>

#include "base/log.h"
#include "base/text/text.h"
#include "enrich/stages/stage.h"
#include "enrich/stages/turn.h"
#include "exec/write/facts.h"
#include "graph/episode.h"
#include "graph/records.h"
#include "inference/embed_texts.h"

namespace kelbrant::enrich {

Result<StageProvenance> StageTools::provenance(const inference::PipelineRole& role,
                                               std::optional<inference::PromptRole> prompt) const {
  const auto profile = roles.snapshot().profile_for(role);
  // An operator may be about to assign another.
  if (!profile) {
    return fail(inference::InferError::misconfigured("pipeline role not resolved for stage: " +
                                                     profile.error().message()));
  }
  StageProvenance provenance{.profile_id = profile->id, .model_id = profile->model};
  if (prompt) {
    auto newest = prompts.newest_version(*prompt);
    if (!newest) return fail(stage_failed("no registered prompt version for stage"));
    provenance.prompt_version = *std::move(newest);
  }
  return provenance;
}

Result<std::vector<inference::Embedding>> StageTools::embed(
    const std::vector<std::string>& texts) const {
  std::vector<inference::Embedding> vectors;
  for (auto& vector : TRY(inference::embed_texts(backend, texts, options))) {
    if (!vector) {
      log_line("WARN: enrichment: the embedder refuses a text, which goes without a vector: {}",
               vector.error().message());
    }
    vectors.push_back(std::move(vector).value_or(inference::Embedding()));
  }
  return vectors;
}

bool uses_provided_entities(const pb::EnrichCheckpoint& checkpoint) {
  if (checkpoint.enrich_mode == pb::EnrichMode::kCallerOnly) return true;
  return checkpoint.enrich_mode == pb::EnrichMode::kCallerPreferred && checkpoint.provided &&
         (!checkpoint.provided->entities.empty() ||
          !trim_white_space(checkpoint.provided->summary).empty());
}

std::string_view subject_name(const StageConfiguration& configuration) {
  return configuration.resolution.has_subject ? kUser : "";
}

namespace {

// Until its facts are in the graph, nothing more is learned from a turn whose node was deleted.
Result<> check_not_deleted(const graph::Store& store, uint32_t shard, const Episode& episode) {
  const auto& [uuid, checkpoint] = episode;
  if (checkpoint.state < pb::EnrichState::kContextRetrieved ||
      checkpoint.state >= pb::EnrichState::kTemporalExtracted) {
    return {};
  }
  rivize::Txn txn = store.begin();
  if (TRY(graph::has_node({txn, store, shard}, uuid))) return {};
  return fail(stage_failed("the turn was deleted"));
}

// Facts that were not compared with others yet would hold beside what they have ended.
Result<> withdraw_facts(exec::GraphChanges& changes, const Episode& episode) {
  const auto& [uuid, checkpoint] = episode;
  if (checkpoint.state != pb::EnrichState::kTemporalExtracted) return {};
  const auto extracted = from_blob<TemporalExtractedBlob>(checkpoint.stage_output_blob);
  if (!extracted) return {};  // which may be why the episode is given up
  exec::Facts facts(changes);
  for (const FactEdge& fact : extracted->edges) {
    const auto record = TRY(changes.edge(fact.uuid));
    const bool is_only_told_here = record && record->episodes == std::vector{uuid.to_bytes()};
    if (is_only_told_here) TRY(facts.correct(*record, exec::Facts::Correction::kDeleted));
  }
  return facts.settle();
}

}  // namespace

Stages::Stages(std::shared_ptr<exec::Engine> engine,
               std::shared_ptr<inference::InferenceBackend> backend,
               std::shared_ptr<const inference::PromptRegistry> prompts,
               std::shared_ptr<const inference::SharedRoleRegistry> roles,
               StageConfiguration configuration)
    : engine_(std::move(engine)),
      backend_(std::move(backend)),
      prompts_(std::move(prompts)),
      roles_(std::move(roles)),
      configuration_(std::move(configuration)),
      answered_(*engine_, *roles_) {}

Result<std::vector<Result<Bytes>>> Stages::run_group(pb::EnrichState target, Episodes episodes,
                                                     const inference::CallOptions& options) const {
  const uint64_t version = roles_->version();
  Failures failures;
  const StageTools tools{*engine_, *backend_, *prompts_, *roles_, configuration_,
                         options,  failures,  answered_, episodes};
  const auto run_stage = [&]() -> Result<std::vector<Bytes>> {
    switch (target) {
      case pb::EnrichState::kContextRetrieved:
        return retrieve_context(tools, episodes);
      case pb::EnrichState::kEntitiesExtracted:
        return extract_entities(tools, episodes);
      case pb::EnrichState::kEntitiesResolved:
        return plan_entities_blobs_multi(tools, episodes);
      case pb::EnrichState::kFactsExtracted:
        return extract_facts(tools, episodes);
      case pb::EnrichState::kTemporalExtracted:
        return plan_temporal_blobs_multi(tools, episodes);
      case pb::EnrichState::kInvalidated:
        return plan_invalidation_blobs_multi(tools, episodes);
      case pb::EnrichState::kCommitted:
        return embed_names(tools, episodes);
      case pb::EnrichState::kCommunityDirty:
        return review_sessions(tools, episodes);
      default:
        return std::vector<Bytes>(episodes.size());
    }
  };
  std::vector<Result<Bytes>> outcomes;
  for (Bytes& output : TRY(run_stage())) outcomes.emplace_back(std::move(output));
  for (const auto& [episode, error] : failures) outcomes[episode] = fail(error);
  // What was embedded may be of a model that was replaced meanwhile, and nobody would renew it if
  // all else has been renewed already.
  const bool has_vectors =
      target == pb::EnrichState::kInvalidated || target == pb::EnrichState::kCommitted;
  if (has_vectors && roles_->version() != version) return run_group(target, episodes, options);
  return outcomes;
}

Result<std::vector<Result<Bytes>>> Stages::run(pb::EnrichState target, Episodes episodes,
                                               const inference::CallOptions& options) const {
  // Tenants never share a request, not even if one has named its group like a document's.
  std::map<Bytes, std::vector<size_t>> groups;
  std::vector<Result<Bytes>> outcomes(episodes.size());
  for (size_t i = 0; i < episodes.size(); ++i) {
    if (auto kept = check_not_deleted(engine_->store(), engine_->shard(), episodes[i]); !kept) {
      outcomes[i] = fail(std::move(kept).error());
      continue;
    }
    const pb::EnrichCheckpoint& checkpoint = episodes[i].second;
    const Bytes tag = graph::record_acl_tag(checkpoint.filter_snapshot, checkpoint.group_id);
    groups[tag + checkpoint.group_id].push_back(i);
  }
  for (const auto& [group, places] : groups) {
    std::vector<Episode> of_group;
    for (const size_t place : places) of_group.push_back(episodes[place]);
    auto of_places = TRY(run_group(target, of_group, options));
    for (size_t i = 0; i < places.size(); ++i) outcomes[places[i]] = std::move(of_places[i]);
  }
  return outcomes;
}

Result<bool> Stages::is_stale(pb::EnrichState target, const Episode& episode, ByteView output,
                              const inference::CallOptions& options) const {
  Failures failures;  // of questions, which are not asked here
  const StageTools tools{*engine_, *backend_, *prompts_, *roles_,      configuration_,
                         options,  failures,  answered_, {&episode, 1}};
  if (target == pb::EnrichState::kEntitiesResolved) {
    return plan_candidates_stale(tools, episode, TRY(from_blob<ResolutionPlan>(output)));
  }
  if (target == pb::EnrichState::kInvalidated) {
    return invalidation_candidates_stale(tools, episode, TRY(from_blob<InvalidatedBlob>(output)));
  }
  return false;
}

Result<Bytes> Stages::write(exec::GraphChanges& changes, pb::EnrichState target,
                            const Episode& episode, Bytes output) const {
  const auto& [uuid, checkpoint] = episode;
  if (target == pb::EnrichState::kFailed) {
    TRY(withdraw_facts(changes, episode));
    return output;
  }
  TRY(check_not_deleted(changes.at().store, changes.at().shard, episode));
  switch (target) {
    case pb::EnrichState::kContextRetrieved:
      TRY(write_episode(changes, episode, TRY(from_blob<ContextRetrievedBlob>(output))));
      return output;
    case pb::EnrichState::kEntitiesResolved:
      return to_blob(TRY(write_entities(changes, uuid, TRY(from_blob<ResolutionPlan>(output)))));
    case pb::EnrichState::kFactsDeduped:
      return to_blob(TRY(dedupe_facts(
          changes, uuid, TRY(from_blob<FactsExtractedBlob>(checkpoint.stage_output_blob)))));
    case pb::EnrichState::kTemporalExtracted:
      return to_blob(
          TRY(write_facts(changes, episode, TRY(from_blob<TemporalExtractedBlob>(output)))));
    case pb::EnrichState::kInvalidated:
      return to_blob(TRY(end_facts(changes, uuid, TRY(from_blob<InvalidatedBlob>(output)))));
    case pb::EnrichState::kCommitted:
      return to_blob(TRY(write_names(changes, TRY(from_blob<PersistPlan>(output)))));
    case pb::EnrichState::kCommunityDirty:
      TRY(write_reviews(changes, output));
      return output;
    default:
      return output;
  }
}

}  // namespace kelbrant::enrich
