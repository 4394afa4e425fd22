// The ids of the labels and edge types that every shard knows without being told. They are stored
// in records and keys, and are the same everywhere; all other ids belong to one shard's registry.

#pragma once

#include <cstdint>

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

}  // namespace kelbrant::graph
