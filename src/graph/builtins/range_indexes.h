// The range indexes of every shard. `x_range` keys contain their ids.

#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "graph/builtins/names.h"

namespace kelbrant::graph {

struct RangeIndex {
  uint16_t id;
  uint32_t applies_to;  // a label or an edge type
  std::string_view property;

  // Of an index of nodes.
  constexpr std::string_view label() const {
    return std::ranges::find(kBuiltinLabels, applies_to, &BuiltinName::id)->name;
  }
};

// In the order in which `db.indexes` lists them.
inline constexpr RangeIndex kNodeIndexes[] = {
    {1, labels::kEntity, "group_id"},    {2, labels::kEntity, "name"},
    {3, labels::kEntity, "created_at"},  {4, labels::kEpisodic, "group_id"},
    {5, labels::kEpisodic, "name"},      {6, labels::kEpisodic, "created_at"},
    {13, labels::kEpisodic, "valid_at"}, {7, labels::kCommunity, "group_id"},
    {8, labels::kCommunity, "name"},     {9, labels::kCommunity, "created_at"},
    {10, labels::kSaga, "group_id"},     {11, labels::kSaga, "name"},
    {12, labels::kSaga, "created_at"},
};

inline constexpr RangeIndex kEdgeIndexes[] = {
    {14, etypes::kRelatesTo, "group_id"},   {15, etypes::kRelatesTo, "name"},
    {16, etypes::kRelatesTo, "created_at"}, {17, etypes::kRelatesTo, "valid_at"},
    {18, etypes::kRelatesTo, "expired_at"}, {19, etypes::kRelatesTo, "invalid_at"},
    {20, etypes::kMentions, "group_id"},    {21, etypes::kHasMember, "group_id"},
    {22, etypes::kHasEpisode, "group_id"},  {23, etypes::kNextEpisode, "group_id"},
};

}  // namespace kelbrant::graph
