// The labels and edge types that every shard knows without being told. Their ids are stored in
// records and keys, and are the same everywhere; all other ids belong to one shard's registry.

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
}  // namespace labels

namespace etypes {
inline constexpr uint16_t kRelatesTo = 1;
inline constexpr uint16_t kMentions = 2;
inline constexpr uint16_t kHasMember = 3;
inline constexpr uint16_t kHasEpisode = 4;
inline constexpr uint16_t kNextEpisode = 5;
}  // namespace etypes

struct BuiltinName {
  std::string_view name;
  uint32_t id;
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
