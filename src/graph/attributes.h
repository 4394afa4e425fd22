// The attributes of nodes and edges as records hold them, by name.

#pragma once

#include <string>
#include <string_view>

#include "wire/map.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

using Attributes = wire::Map<std::string, pb::PValue>;

// Null if there is no such attribute, or it is no text.
inline const std::string* text_at(const Attributes& attributes, std::string_view name) {
  const pb::PValue* const value = attributes.get(name);
  return value ? value->kind.string_value() : nullptr;
}

// On a node that was merged into another: the uuid of the other, as text.
inline constexpr std::string_view kSupersededBy = "superseded_by";

// Null brings a node back.
inline bool is_superseded(const pb::NodeRecord& node) {
  const pb::PValue* const by = node.attributes.get(kSupersededBy);
  return by && !by->kind.null_value();
}

// Also for a node that was brought back: whoever did that wants to keep it, so nothing but a client
// may mark it again.
inline bool has_superseded_mark(const pb::NodeRecord& node) {
  return node.attributes.contains(kSupersededBy);
}

// On a fact that others have ended: when, by their uuids. An end that is set by hand replaces it.
inline constexpr std::string_view kEndedBy = "ended_by";

// On a fact: since when it holds, as each of its turns has told. A start that is set by hand
// replaces it.
inline constexpr std::string_view kSaidSince = "said_since";

// On what has faded: how far. A fact that fades also expires, but may still be true.
inline constexpr std::string_view kDegradationTier = "degradation_tier";

// On edges between elements that are used together.
inline constexpr std::string_view kHebbianWeight = "hebbian_weight";
inline constexpr std::string_view kHebbianPotentiated = "hebbian_potentiated";

// What searches and REPLAY note on records. It tells how the memory is used, not what it knows, and
// changes while nobody writes. So packs leave it out, and so do the copies of their records.
inline constexpr std::string_view kLearnedFromUse[] = {kHebbianWeight,
                                                       kHebbianPotentiated,
                                                       "salience",
                                                       "weakened",
                                                       "importance_llm",
                                                       "replay_origin_source_class",
                                                       "replay_origin_actor_id"};

}  // namespace kelbrant::graph
