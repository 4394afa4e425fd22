// The kinds of vectors, by the numbers that keys, effects and requests have for them.

#pragma once

#include <cstdint>
#include <string_view>

namespace kelbrant::graph {

inline constexpr uint8_t kNameVectors = 0;    // of nodes
inline constexpr uint8_t kFactVectors = 1;    // of edges
inline constexpr uint8_t kReviewVectors = 2;  // of nodes
inline constexpr uint8_t kVectorKinds = 3;

// The property that stands for an element's vector of each kind in Cypher.
inline constexpr std::string_view kVectorProperties[kVectorKinds] = {
    "name_embedding", "fact_embedding", "review_embedding"};

}  // namespace kelbrant::graph
