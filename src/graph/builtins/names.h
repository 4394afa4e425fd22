// The labels and edge types that the node itself uses. Their ids are stored in records and keys;
// those of all other names are hashes (graph/names.h).

#pragma once

#include <cstdint>
#include <string_view>

namespace kelbrant::graph {

namespace labels {
inline constexpr uint16_t kEntity = 1;
inline constexpr uint16_t kEpisodic = 2;
inline constexpr uint16_t kCommunity = 3;
inline constexpr uint16_t kSaga = 4;
inline constexpr uint16_t kReview = 5;
inline constexpr uint16_t kConflict = 6;
inline constexpr uint16_t kDocument = 7;
inline constexpr uint16_t kGoal = 8;
inline constexpr uint16_t kPlan = 9;
inline constexpr uint16_t kPreference = 10;
inline constexpr uint16_t kProcedure = 11;
inline constexpr uint16_t kRiskNote = 12;
inline constexpr uint16_t kSession = 13;
}  // namespace labels

namespace etypes {
inline constexpr uint16_t kRelatesTo = 1;
inline constexpr uint16_t kMentions = 2;
inline constexpr uint16_t kHasMember = 3;
inline constexpr uint16_t kHasEpisode = 4;
inline constexpr uint16_t kNextEpisode = 5;
inline constexpr uint16_t kAssociatedWith = 6;
inline constexpr uint16_t kDerivedFrom = 7;
inline constexpr uint16_t kIsPartOf = 8;
inline constexpr uint16_t kRefines = 9;
inline constexpr uint16_t kReviews = 10;
inline constexpr uint16_t kSameAs = 11;
inline constexpr uint16_t kSimilarTo = 12;
inline constexpr uint16_t kSupersedes = 13;
}  // namespace etypes

struct BuiltinName {
  std::string_view name;
  uint16_t id;
};

inline constexpr BuiltinName kBuiltinLabels[] = {
    {"Entity", labels::kEntity},       {"Episodic", labels::kEpisodic},
    {"Community", labels::kCommunity}, {"Saga", labels::kSaga},
    {"Review", labels::kReview},       {"Conflict", labels::kConflict},
    {"Document", labels::kDocument},   {"Goal", labels::kGoal},
    {"Plan", labels::kPlan},           {"Preference", labels::kPreference},
    {"Procedure", labels::kProcedure}, {"RiskNote", labels::kRiskNote},
    {"Session", labels::kSession},
};

inline constexpr BuiltinName kBuiltinEtypes[] = {
    {"RELATES_TO", etypes::kRelatesTo},     {"MENTIONS", etypes::kMentions},
    {"HAS_MEMBER", etypes::kHasMember},     {"HAS_EPISODE", etypes::kHasEpisode},
    {"NEXT_EPISODE", etypes::kNextEpisode}, {"ASSOCIATED_WITH", etypes::kAssociatedWith},
    {"DERIVED_FROM", etypes::kDerivedFrom}, {"IS_PART_OF", etypes::kIsPartOf},
    {"REFINES", etypes::kRefines},          {"REVIEWS", etypes::kReviews},
    {"SAME_AS", etypes::kSameAs},           {"SIMILAR_TO", etypes::kSimilarTo},
    {"SUPERSEDES", etypes::kSupersedes},
};

}  // namespace kelbrant::graph
