// The attributes of nodes and edges as records hold them, by name. Here are the names that one room
// writes and another reads. Any other stands beside its use.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "wire/map.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

using Attributes = wire::Map<std::string, pb::PValue>;

// Null if there is no such attribute, or it is of another type.
inline const std::string* text_at(const Attributes& attributes, std::string_view name) {
  const pb::PValue* const value = attributes.get(name);
  return value ? value->kind.string_value() : nullptr;
}
inline const int64_t* integer_at(const Attributes& attributes, std::string_view name) {
  const pb::PValue* const value = attributes.get(name);
  return value ? value->kind.int_value() : nullptr;
}

// False also for what is no truth value.
inline bool is_true(const Attributes& attributes, std::string_view name) {
  const pb::PValue* const value = attributes.get(name);
  const bool* const flag = value ? value->kind.bool_value() : nullptr;
  return flag && *flag;
}

// --- Of any record ---

// Who it comes from: a `SourceClass`, and a name such as "dream:simulation". What packs have
// brought has the class as text.
inline constexpr std::string_view kOriginClass = "origin_source_class";
inline constexpr std::string_view kOriginActor = "origin_actor_id";

// On what has faded: how far, and who let it. A fact that fades also expires, but may still be
// true.
inline constexpr std::string_view kDegradationTier = "degradation_tier";
inline constexpr std::string_view kDecayClass = "decay_origin_source_class";
inline constexpr std::string_view kDecayActor = "decay_origin_actor_id";

// On what a dream has made up.
inline constexpr std::string_view kSpeculative = "speculative";

// On edges between elements that are used together.
inline constexpr std::string_view kHebbianWeight = "hebbian_weight";
inline constexpr std::string_view kHebbianPotentiated = "hebbian_potentiated";

// By REPLAY.
inline constexpr std::string_view kSalience = "salience";
inline constexpr std::string_view kWeakened = "weakened";
inline constexpr std::string_view kImportance = "importance_llm";
inline constexpr std::string_view kReplayClass = "replay_origin_source_class";
inline constexpr std::string_view kReplayActor = "replay_origin_actor_id";

// --- Of nodes ---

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

// Of an entity: a list of its other names.
inline constexpr std::string_view kAliases = "aliases";

// Of a turn: what was said, where, and when it happened. A review has its text there, too, and from
// which side it looks.
inline constexpr std::string_view kContent = "content";
inline constexpr std::string_view kSourceKind = "source";
inline constexpr std::string_view kSourceDescription = "source_description";
inline constexpr std::string_view kValidAt = "valid_at";
inline constexpr std::string_view kPerspective = "perspective";

// Of a session: "open" or "closed", and for how many milliseconds its turns may wait to be read.
inline constexpr std::string_view kSessionState = "state";
inline constexpr std::string_view kSessionMaxAgeMs = "enrich_max_age_ms";

// Of a goal, such as "active", and of a procedure.
inline constexpr std::string_view kStatus = "status";

// Of a procedure: what it does, the uuids of what it was learned from, as texts, and how often it
// has worked.
inline constexpr std::string_view kTitle = "title";
inline constexpr std::string_view kSupportingFacts = "supporting_facts";
inline constexpr std::string_view kSuccessCount = "success_count";
inline constexpr std::string_view kFailureCount = "failure_count";

// Of a `Conflict`: the facts that cannot all hold, by their uuids as texts.
inline constexpr std::string_view kDisputedFacts = "disputed_facts";

// --- Of facts ---

// The `Conflict` about it, as text.
inline constexpr std::string_view kConflictRef = "conflict_ref";

// What turns have told of it, and on the record of an earlier period, the fact's uuid.
inline constexpr std::string_view kHistory = "fact_history";
inline constexpr std::string_view kPeriodOf = "earlier_period_of";

// On what CONSOLIDATION has condensed, and on the episodes that it has read: when.
inline constexpr std::string_view kConsolidatedAt = "consolidated_at";

// --- What means nothing elsewhere ---

// What a memory notes for itself: how its records are used, and which turns have told them. Packs
// leave it out, and so do the copies of their records.
inline constexpr std::string_view kOwnNotes[] = {
    kHebbianWeight, kHebbianPotentiated, kSalience, kWeakened, kImportance,
    kReplayClass,   kReplayActor,        kHistory,  kPeriodOf};

}  // namespace kelbrant::graph
