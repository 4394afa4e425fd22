// Enriching an episode again after prompts have changed. The checkpoint says under which version of
// its prompt each stage ran; a stage whose version is no longer current is outdated.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "enrich/transitions.h"
#include "inference/prompts/registry.h"

namespace kelbrant::enrich {

// Prompt versions by the number of the state that the stage leads to.
using StageVersions = decltype(pb::EnrichCheckpoint::stage_prompt_versions);

// For the stages that ask with a prompt.
StageVersions current_stage_versions(const inference::PromptRegistry& prompts);

// Notes under which version the stage to `target` runs now, if it has a prompt.
void stamp_forward_version(StageVersions& versions, pb::EnrichState target,
                           const inference::PromptRegistry& prompts);

// Ascending.
std::vector<uint32_t> outdated_stages(const StageVersions& recorded, const StageVersions& current);

struct Rewind {
  pb::EnrichState target{};
  bool keeps_output = false;  // nothing of what is stored is outdated

  bool operator==(const Rewind&) const = default;
};

// From where the episode must run again; nothing if it need not.
std::optional<Rewind> effective_rewind(pb::EnrichState state,
                                       const std::vector<uint32_t>& outdated);

// The checkpoint was read inside the write gate: whatever is stored is replaced.
void rewind_episode(pb::EffectsBatch& batch, Episode episode, const Rewind& rewind,
                    const StageVersions& current);

}  // namespace kelbrant::enrich
