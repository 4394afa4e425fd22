// Labels and edge types draw their ids from one store of 65,535 in a shard. All groups share it,
// and no id is ever given back. So that nobody can use up what the others need, the names that the
// node itself gives have their ids before anybody asks, and those of callers never get the last
// ones.

#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "graph/error.h"
#include "graph/schema.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// Besides the built-in ones.
inline constexpr std::array<std::string_view, 8> kOwnLabels = {
    "Conflict", "Document", "Goal", "Plan", "Preference", "Procedure", "RiskNote", "Session"};
inline constexpr std::array<std::string_view, 7> kOwnEtypes = {
    "ASSOCIATED_WITH", "DERIVED_FROM", "IS_PART_OF", "REVIEWS",
    "SAME_AS",         "SIMILAR_TO",   "SUPERSEDES"};

// The last id for a name that callers have chosen, and what they are told then.
inline constexpr uint32_t kMaxCallerSchemaId = 61'439;
inline constexpr std::string_view kNoMoreNames =
    "the shard has given out its ids for labels and relationship types: use names that it knows, "
    "or "
    "properties";

// What gives the node's own names their ids; without names if all have one.
Result<pb::EffectsBatch> own_names_batch(rivize::Txn& txn, const Store& store, uint32_t shard);

// Whether there are ids left for the batch's new names, those of edges from other shards included.
// To be asked before the batch is proposed: the state machine takes what is in the log.
Result<> check_new_names(rivize::Txn& txn, const Store& store, uint32_t shard,
                         const pb::EffectsBatch& batch);

}  // namespace kelbrant::graph
