// The built-in range indexes, and the `x_range` keys that one version of an element must have in
// them. Like postings they follow from the record alone.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "graph/builtins/names.h"
#include "storage/keys.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

struct RangeIndexDef {
  uint16_t id;  // stored in keys
  storage::ElementKind kind;
  uint32_t applies_to;  // a label or an edge type
  std::string_view property;
};

inline constexpr auto kBuiltinRangeIndexes = [] {
  using enum storage::ElementKind;
  return std::to_array<RangeIndexDef>({
      {1, kNode, labels::kEntity, "group_id"},
      {2, kNode, labels::kEntity, "name"},
      {3, kNode, labels::kEntity, "created_at"},
      {4, kNode, labels::kEpisodic, "group_id"},
      {5, kNode, labels::kEpisodic, "name"},
      {6, kNode, labels::kEpisodic, "created_at"},
      {7, kNode, labels::kCommunity, "group_id"},
      {8, kNode, labels::kCommunity, "name"},
      {9, kNode, labels::kCommunity, "created_at"},
      {10, kNode, labels::kSaga, "group_id"},
      {11, kNode, labels::kSaga, "name"},
      {12, kNode, labels::kSaga, "created_at"},
      {13, kNode, labels::kEpisodic, "valid_at"},
      {14, kEdge, etypes::kRelatesTo, "group_id"},
      {15, kEdge, etypes::kRelatesTo, "name"},
      {16, kEdge, etypes::kRelatesTo, "created_at"},
      {17, kEdge, etypes::kRelatesTo, "valid_at"},
      {18, kEdge, etypes::kRelatesTo, "expired_at"},
      {19, kEdge, etypes::kRelatesTo, "invalid_at"},
      {20, kEdge, etypes::kMentions, "group_id"},
      {21, kEdge, etypes::kHasMember, "group_id"},
      {22, kEdge, etypes::kHasEpisode, "group_id"},
      {23, kEdge, etypes::kNextEpisode, "group_id"},
  });
}();

// In the order of the catalog. A property that is empty, unset or has no order gets no entry, and a
// record without a proper uuid none at all.
std::vector<storage::Key> index_entries_for_node(uint32_t shard, const pb::NodeRecord& node);
std::vector<storage::Key> index_entries_for_edge(uint32_t shard, const pb::EdgeRecord& edge);

struct EntryDiff {
  std::vector<storage::Key> to_delete;
  std::vector<storage::Key> to_add;
};

// Of the entries of two versions of one element; both lists keep their order.
EntryDiff entry_diff(std::span<const storage::Key> before, std::span<const storage::Key> after);

}  // namespace kelbrant::graph
