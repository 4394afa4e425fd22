// How the checkpoint of an episode moves. There is one row for each episode, which is at once the
// record of how far its enrichment has come and its place in the work queue:
//
//   PENDING → CONTEXT_RETRIEVED → … → COMMUNITY_DIRTY → ENRICHED      a stage a step
//   any of them → FAILED                                              after the fifth failure
//
// Each move is an effect like any other, built by a pure function. It is a compare-and-swap: a
// checkpoint that is not in the expected state any more is left as it is.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "graph/types.h"
#include "settings/catalog.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::enrich {

using graph::Uuid16;

// An episode and its checkpoint as it was read.
using Episode = std::pair<Uuid16, pb::EnrichCheckpoint>;

// How often something is tried, and for how long it is left alone after a failure.
struct Retries {
  // After the nth failure in a row.
  constexpr int64_t pause_us(uint32_t failures) const {
    if (failures == 0) return 0;
    return failures > 20 ? longest_us : std::min(first_us << (failures - 1), longest_us);
  }

  uint32_t attempts;
  int64_t first_us;  // doubles with each failure
  int64_t longest_us;
};
constexpr Retries kRetries{settings::constant("enrich.retry.max_attempts"),
                           settings::constant("enrich.retry.base_backoff_us"),
                           settings::constant("enrich.retry.max_backoff_us")};

// Nothing is left to do, unless a replay rewinds it.
constexpr bool is_terminal(pb::EnrichState state) {
  return state == pb::EnrichState::kEnriched || state == pb::EnrichState::kFailed;
}
constexpr pb::EnrichState next_state(pb::EnrichState state) {
  return is_terminal(state) ? state : pb::EnrichState(std::to_underlying(state) + 1);
}

// Stores the checkpoint, unless the episode is not in the state `expected` any more.
pb::Effect put_checkpoint(Episode episode, pb::EnrichState expected);

// Claims the episode for `holder`.
pb::Effect claim_episode(Episode episode, std::string_view holder, int64_t now_us,
                         int64_t duration_us);

// Parks the episode, still in its state, until the back-off of this attempt is over.
pb::Effect park_episode(Episode episode, uint32_t attempt, std::string_view holder, int64_t now_us);

// Gives the episode up. `stage` is the state that could not be reached.
pb::Effect give_up_episode(Episode episode, pb::EnrichState stage, std::string error_text);

// Moves the episode on to `target` with the output of that stage, once. The versions of the prompts
// are those of the checkpoint, which the worker has brought up to date.
void advance_episode(pb::EffectsBatch& batch, Episode episode, pb::EnrichState target,
                     Bytes output);

// Makes the advance idempotent: committed twice within a day, it happens once. Replays get new ids.
Bytes stage_request_id(const Uuid16& episode, pb::EnrichState target, uint32_t replay_generation);

// The uuid of a record that a stage makes for an episode. The same name gives the same uuid again.
Uuid16 derived_uuid(const Uuid16& episode, std::string_view name);

}  // namespace kelbrant::enrich
