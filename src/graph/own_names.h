// Reserves ids for the labels and edge types that the node itself uses. A shard has 65,535 ids for
// both, shared by all groups and never freed. So that callers cannot exhaust them, the node's own
// names get theirs in advance, and names that callers choose never get the last 4,096.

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

// The last id for names that callers choose, and the error once all are taken.
inline constexpr uint32_t kMaxCallerSchemaId = 61'439;
inline constexpr std::string_view kNoMoreNames =
    "the shard has given out its ids for labels and relationship types: use names that it knows, "
    "or "
    "properties";

// A batch that assigns ids to the node's own names; it has no names if all have ids.
Result<pb::EffectsBatch> own_names_batch(rivize::Txn& txn, const Store& store, uint32_t shard);

// Fails if no ids are left for the batch's new names, including edge types that mirrors from other
// shards bring. Call it before proposing the batch: the state machine does not check this.
Result<> check_new_names(rivize::Txn& txn, const Store& store, uint32_t shard,
                         const pb::EffectsBatch& batch);

}  // namespace kelbrant::graph
