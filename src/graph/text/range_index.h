// The `x_range` keys that one version of an element must have: its entries in the range indexes.
// Like postings they follow from the record alone.

#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "storage/keys.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// In the order of the indexes. A property that is empty, unset or has no order gets no entry, and a
// record without a proper uuid none at all. A fact also has one under its source and relation.
std::vector<storage::Key> index_entries_for_node(uint32_t shard, const pb::NodeRecord& node);
std::vector<storage::Key> index_entries_for_edge(uint32_t shard, const pb::EdgeRecord& edge);

struct EntryDiff {
  std::vector<storage::Key> to_delete;
  std::vector<storage::Key> to_add;
};

// Of the entries of two versions of one element; both lists keep their order.
EntryDiff entry_diff(std::span<const storage::Key> before, std::span<const storage::Key> after);

}  // namespace kelbrant::graph
