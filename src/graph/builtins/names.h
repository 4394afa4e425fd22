// The labels and edge types that the node itself uses.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

namespace kelbrant::graph {

// These have an id of their own on each shard, at the latest when the first writer enters its gate.
inline constexpr std::string_view kOwnLabels[] = {
    "Conflict", "Document", "Goal", "Plan", "Preference", "Procedure", "RiskNote", "Session",
};
inline constexpr std::string_view kOwnEtypes[] = {
    "ASSOCIATED_WITH", "DERIVED_FROM", "IS_PART_OF", "REFINES",
    "REVIEWS",         "SAME_AS",      "SIMILAR_TO", "SUPERSEDES",
};

// Compiles only if the name is in the list: any other would never get an id.
consteval std::string_view listed(const auto& names, std::string_view name) {
  return *std::ranges::find(names, name);
}

// The numbers are ids, and the same on every shard.

namespace labels {
inline constexpr uint16_t kEntity = 1;
inline constexpr uint16_t kEpisodic = 2;
inline constexpr uint16_t kCommunity = 3;
inline constexpr uint16_t kSaga = 4;
inline constexpr uint16_t kReview = 5;
inline constexpr std::string_view kConflict = listed(kOwnLabels, "Conflict");
inline constexpr std::string_view kDocument = listed(kOwnLabels, "Document");
inline constexpr std::string_view kGoal = listed(kOwnLabels, "Goal");
inline constexpr std::string_view kPlan = listed(kOwnLabels, "Plan");
inline constexpr std::string_view kPreference = listed(kOwnLabels, "Preference");
inline constexpr std::string_view kProcedure = listed(kOwnLabels, "Procedure");
inline constexpr std::string_view kRiskNote = listed(kOwnLabels, "RiskNote");
inline constexpr std::string_view kSession = listed(kOwnLabels, "Session");
}  // namespace labels

namespace etypes {
inline constexpr uint16_t kRelatesTo = 1;
inline constexpr uint16_t kMentions = 2;
inline constexpr uint16_t kHasMember = 3;
inline constexpr uint16_t kHasEpisode = 4;
inline constexpr uint16_t kNextEpisode = 5;
inline constexpr std::string_view kAssociatedWith = listed(kOwnEtypes, "ASSOCIATED_WITH");
inline constexpr std::string_view kDerivedFrom = listed(kOwnEtypes, "DERIVED_FROM");
inline constexpr std::string_view kIsPartOf = listed(kOwnEtypes, "IS_PART_OF");
inline constexpr std::string_view kRefines = listed(kOwnEtypes, "REFINES");
inline constexpr std::string_view kReviews = listed(kOwnEtypes, "REVIEWS");
inline constexpr std::string_view kSameAs = listed(kOwnEtypes, "SAME_AS");
inline constexpr std::string_view kSimilarTo = listed(kOwnEtypes, "SIMILAR_TO");
inline constexpr std::string_view kSupersedes = listed(kOwnEtypes, "SUPERSEDES");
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

}  // namespace kelbrant::graph
