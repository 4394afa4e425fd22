// The labels and edge types that the node itself uses.

#pragma once

#include <cstdint>
#include <string_view>

namespace kelbrant::graph {

// Numbers are ids, which are the same on every shard. To a name each shard gives an id of its own,
// at the latest when the first writer enters its gate.

namespace labels {
inline constexpr uint16_t kEntity = 1;
inline constexpr uint16_t kEpisodic = 2;
inline constexpr uint16_t kCommunity = 3;
inline constexpr uint16_t kSaga = 4;
inline constexpr uint16_t kReview = 5;
inline constexpr std::string_view kConflict = "Conflict";
inline constexpr std::string_view kDocument = "Document";
inline constexpr std::string_view kGoal = "Goal";
inline constexpr std::string_view kPlan = "Plan";
inline constexpr std::string_view kPreference = "Preference";
inline constexpr std::string_view kProcedure = "Procedure";
inline constexpr std::string_view kRiskNote = "RiskNote";
inline constexpr std::string_view kSession = "Session";
}  // namespace labels

namespace etypes {
inline constexpr uint16_t kRelatesTo = 1;
inline constexpr uint16_t kMentions = 2;
inline constexpr uint16_t kHasMember = 3;
inline constexpr uint16_t kHasEpisode = 4;
inline constexpr uint16_t kNextEpisode = 5;
inline constexpr std::string_view kAssociatedWith = "ASSOCIATED_WITH";
inline constexpr std::string_view kDerivedFrom = "DERIVED_FROM";
inline constexpr std::string_view kIsPartOf = "IS_PART_OF";
inline constexpr std::string_view kRefines = "REFINES";
inline constexpr std::string_view kReviews = "REVIEWS";
inline constexpr std::string_view kSameAs = "SAME_AS";
inline constexpr std::string_view kSimilarTo = "SIMILAR_TO";
inline constexpr std::string_view kSupersedes = "SUPERSEDES";
}  // namespace etypes

struct BuiltinName {
  std::string_view name;
  uint16_t id;
};

inline constexpr BuiltinName kBuiltinLabels[] = {
    {"Entity", labels::kEntity}, {"Episodic", labels::kEpisodic}, {"Community", labels::kCommunity},
    {"Saga", labels::kSaga},     {"Review", labels::kReview},
};

inline constexpr BuiltinName kBuiltinEtypes[] = {
    {"RELATES_TO", etypes::kRelatesTo},     {"MENTIONS", etypes::kMentions},
    {"HAS_MEMBER", etypes::kHasMember},     {"HAS_EPISODE", etypes::kHasEpisode},
    {"NEXT_EPISODE", etypes::kNextEpisode},
};

// Those with an id of their own on each shard.
inline constexpr std::string_view kOwnLabels[] = {
    labels::kConflict,   labels::kDocument,  labels::kGoal,     labels::kPlan,
    labels::kPreference, labels::kProcedure, labels::kRiskNote, labels::kSession,
};
inline constexpr std::string_view kOwnEtypes[] = {
    etypes::kAssociatedWith, etypes::kDerivedFrom, etypes::kIsPartOf,  etypes::kRefines,
    etypes::kReviews,        etypes::kSameAs,      etypes::kSimilarTo, etypes::kSupersedes,
};

}  // namespace kelbrant::graph
