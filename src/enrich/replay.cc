#include "enrich/replay.h"

#include <limits>
#include <utility>

#include "enrich/stage_table.h"

namespace kelbrant::enrich {
namespace {

uint32_t number_of(pb::EnrichState state) { return std::to_underlying(state); }

}  // namespace

void stamp_forward_version(StageVersions& versions, pb::EnrichState target,
                           const inference::PromptRegistry& prompts) {
  const std::optional<inference::PromptRole> prompt = stage_to(target).prompt;
  if (!prompt) return;
  if (auto newest = prompts.newest_version(*prompt)) {
    versions[number_of(target)] = *std::move(newest);
  }
}

StageVersions current_stage_versions(const inference::PromptRegistry& prompts) {
  StageVersions versions;
  for (const StageInfo& stage : kStages) stamp_forward_version(versions, stage.target, prompts);
  return versions;
}

std::vector<uint32_t> outdated_stages(const StageVersions& recorded, const StageVersions& current) {
  std::vector<uint32_t> outdated;
  for (const auto& [stage, version] : current) {
    const std::string* ran_under = recorded.get(stage);
    if (!ran_under || *ran_under != version) outdated.push_back(stage);
  }
  return outdated;
}

std::optional<Rewind> effective_rewind(pb::EnrichState state,
                                       const std::vector<uint32_t>& outdated) {
  constexpr Rewind kFromTheStart{pb::EnrichState::kPending};
  if (state == pb::EnrichState::kFailed) return kFromTheStart;
  constexpr uint32_t kLastState = std::to_underlying(pb::EnrichState::kFailed);
  if (outdated.empty() || outdated.front() > kLastState) return std::nullopt;

  const uint32_t first = outdated.front();
  const uint32_t before_it = first == 0 || first == kLastState ? 0 : first - 1;
  if (before_it >= number_of(state)) return Rewind{state, true};
  return kFromTheStart;
}

void rewind_episode(pb::EffectsBatch& batch, Episode episode, const Rewind& rewind,
                    const StageVersions& current) {
  auto& [uuid, checkpoint] = episode;
  for (const auto& [stage, version] : current) {
    if (stage > number_of(rewind.target)) checkpoint.stage_prompt_versions[stage] = version;
  }
  checkpoint.state = rewind.target;
  checkpoint.stage = number_of(rewind.target);
  if (!rewind.keeps_output) checkpoint.stage_output_blob.clear();
  checkpoint.attempt = 0;
  checkpoint.lease.reset();
  if (checkpoint.replay_generation < std::numeric_limits<uint32_t>::max()) {
    ++checkpoint.replay_generation;
  }

  batch.request_id = "rp";
  batch.request_id += uuid.view();
  batch.request_id += static_cast<char>(rewind.target);
  append_be(batch.request_id, checkpoint.replay_generation);
  batch.effects.push_back(pb::Effect::put_enrichment(
      {.episode_uuid = uuid.to_bytes(), .checkpoint = std::move(checkpoint)}));
}

}  // namespace kelbrant::enrich
