// Which text of a node or an edge is searchable. An element belongs to at most one field, and each
// field has postings and statistics of its own.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "wire/pb/records.h"

namespace kelbrant::graph {

// A borrowed node or edge; or, made from nothing, the absence of one.
using ElementRef = std::variant<std::monostate, const pb::NodeRecord*, const pb::EdgeRecord*>;

namespace fields {

// The ids are stored in keys.
inline constexpr uint8_t kEpisodeContent = 0;
inline constexpr uint8_t kNodeNameAndSummary = 1;
inline constexpr uint8_t kCommunityName = 2;
inline constexpr uint8_t kEdgeNameAndFact = 3;
inline constexpr uint8_t kReviewContent = 4;

// By id, as clients name them.
inline constexpr std::array<std::string_view, 5> kNames = {
    "episode_content", "node_name_and_summary", "community_name", "edge_name_and_fact",
    "review_content"};

struct Document {
  uint8_t field = 0;
  // May be empty; the element then still counts as a document of its field.
  std::string text;

  bool operator==(const Document&) const = default;
};

// Nothing for an element that is not indexed.
std::optional<uint8_t> field_of(ElementRef element);
std::optional<Document> extract(ElementRef element);

}  // namespace fields
}  // namespace kelbrant::graph
