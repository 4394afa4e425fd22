// Ordered trees, such as a plan with its steps. A tree's nodes are ordinary nodes and its links
// "IS_PART_OF" edges from parent to child; `ord_tree` adds each child's place among its siblings.
// The ordinal of a deleted child stays behind: reads pass over it, and it is not given out again.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "graph/error.h"
#include "graph/types.h"
#include "settings/catalog.h"
#include "wire/pb/effects.h"
#include "wire/pb/memory.h"

namespace kelbrant::graph {

inline constexpr uint64_t kMaxTreeDepth = settings::constant("graph.tree_depth_cap");

// Without white space at its ends, and in lower case. Siblings differ in this form of their names.
std::string normalize_name(std::string_view name);

// Derived, so that writing the same tree again addresses the same nodes and edges.
Uuid16 tree_root_uuid(std::string_view group_id, std::string_view label,
                      std::string_view root_name);
Uuid16 is_part_of_edge_uuid(const Uuid16& parent, const Uuid16& child);

pb::Effect build_put_tree_ordinal(const Uuid16& parent, const Uuid16& child, uint32_t ordinal);

struct TreeChild {
  Uuid16 uuid;
  uint32_t ordinal = 0;

  bool operator==(const TreeChild&) const = default;
};

// By ordinal and then by uuid, deleted children included.
Result<std::vector<TreeChild>> tree_children(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& parent);

Result<uint32_t> next_tree_ordinal(rivize::Txn& txn, const Store& store, uint32_t shard,
                                   const Uuid16& parent);

// Whether a caller may see a node. The reads below treat other nodes as absent.
using NodeTest = FunctionRef<bool(const pb::NodeRecord&)>;
inline constexpr auto kEveryNode = [](const pb::NodeRecord&) { return true; };

struct NamedTreeChild {
  Uuid16 uuid;
  uint32_t ordinal = 0;
  std::string normalized_name;

  bool operator==(const NamedTreeChild&) const = default;
};

// The children that exist, in the same order.
Result<std::vector<NamedTreeChild>> tree_children_named(rivize::Txn& txn, const Store& store,
                                                        uint32_t shard, const Uuid16& parent,
                                                        NodeTest admits = kEveryNode);

// The number of nodes from this one up to its root, both included; `kMaxTreeDepth + 1` if there are
// more than `kMaxTreeDepth` or the parents form a cycle.
Result<uint64_t> tree_depth(rivize::Txn& txn, const Store& store, uint32_t shard,
                            const Uuid16& node);

// The root and `kMaxTreeDepth` levels below it. A node that is met again comes without children.
Result<std::optional<pb::TreeNode>> get_tree(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& root, NodeTest admits = kEveryNode);

}  // namespace kelbrant::graph
