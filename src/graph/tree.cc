#include "graph/tree.h"

#include <algorithm>
#include <limits>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "base/hash/blake3.h"
#include "base/text/text.h"
#include "graph/adjacency.h"
#include "graph/names.h"
#include "graph/records.h"
#include "graph/text/unicode.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;

Result<bool> is_linked(rivize::Txn& txn, const Store& store, uint32_t shard, const Uuid16& parent,
                       const Uuid16& child) {
  const Key link = keys::edge_key(shard, is_part_of_edge_uuid(parent, child));
  return TRY(txn.find(store[Cf::kGEdge], link)).has_value();
}

// The ordinal of a deleted node or link stays behind.
Result<std::vector<TreeChild>> linked_children(rivize::Txn& txn, const Store& store, uint32_t shard,
                                               const Uuid16& parent) {
  std::vector<TreeChild> linked;
  for (const TreeChild& child : TRY(tree_children(txn, store, shard, parent))) {
    if (TRY(is_linked(txn, store, shard, parent, child.uuid))) linked.push_back(child);
  }
  return linked;
}

struct TreeReader {
  Result<std::optional<pb::TreeNode>> build_subtree(const TreeChild& node, uint64_t depth) {
    std::optional<pb::NodeRecord> record = TRY(get_node(txn, store, shard, node.uuid));
    if (!record || !admits(*record)) return std::nullopt;
    pb::TreeNode tree{.uuid = node.uuid.to_bytes(),
                      .name = std::move(record->name),
                      .group_id = std::move(record->group_id),
                      .ordinal = node.ordinal};
    if (const auto labels = label_names(*record); !labels.empty()) tree.label = labels.front();
    if (depth == kMaxTreeDepth || !expanded.insert(node.uuid).second) return tree;

    const std::vector<TreeChild> children = TRY(linked_children(txn, store, shard, node.uuid));
    for (const TreeChild& child : children) {
      if (auto subtree = TRY(build_subtree(child, depth + 1))) {
        tree.children.push_back(std::move(*subtree));
      }
    }
    return tree;
  }

  rivize::Txn& txn;
  const Store& store;
  const uint32_t shard;
  const NodeTest admits;
  std::unordered_set<Uuid16> expanded = {};
};

}  // namespace

std::string normalize_name(std::string_view name) {
  std::string normalized;
  append_lowercase(normalized, trim_white_space(name));
  return normalized;
}

Uuid16 tree_root_uuid(std::string_view group_id, std::string_view label,
                      std::string_view root_name) {
  constexpr uint8_t kSeparator = 0;
  return Uuid16::from_digest(blake3(
      Key::of("kelbrant.tree.root.v1"sv, group_id, kSeparator, label, kSeparator, root_name)));
}

Uuid16 is_part_of_edge_uuid(const Uuid16& parent, const Uuid16& child) {
  return Uuid16::from_digest(blake3(Key::of("kelbrant.tree.is_part_of.v1"sv, parent, child)));
}

pb::Effect build_put_tree_ordinal(const Uuid16& parent, const Uuid16& child, uint32_t ordinal) {
  return pb::Effect::put_tree_ordinal(
      {.parent_uuid = parent.to_bytes(), .child_uuid = child.to_bytes(), .ordinal = ordinal});
}

Result<std::vector<TreeChild>> tree_children(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& parent) {
  std::vector<TreeChild> children;
  const auto list = [&](ByteView key, ByteView ordinal) -> Result<> {
    const std::optional<Uuid16> child = keys::ord_tree_child_from_key(key);
    if (!child) return fail(malformed("ord_tree key"));
    if (ordinal.size() == sizeof(uint32_t)) {
      children.push_back({*child, load_be<uint32_t>(ordinal.data())});
    }
    return {};
  };
  TRY(storage::scan_prefix(txn, store[Cf::kOrdTree], keys::ord_tree_parent_prefix(shard, parent),
                           list));
  std::ranges::sort(children, {},
                    [](const TreeChild& child) { return std::tie(child.ordinal, child.uuid); });
  return children;
}

Result<uint32_t> next_tree_ordinal(rivize::Txn& txn, const Store& store, uint32_t shard,
                                   const Uuid16& parent) {
  const std::vector<TreeChild> children = TRY(tree_children(txn, store, shard, parent));
  if (children.empty()) return 0;
  const uint32_t largest = children.back().ordinal;
  return largest == std::numeric_limits<uint32_t>::max() ? largest : largest + 1;
}

Result<std::vector<NamedTreeChild>> tree_children_named(rivize::Txn& txn, const Store& store,
                                                        uint32_t shard, const Uuid16& parent,
                                                        NodeTest admits) {
  const std::vector<TreeChild> children = TRY(linked_children(txn, store, shard, parent));
  std::vector<NamedTreeChild> named;
  for (const TreeChild& child : children) {
    const auto node = TRY(get_node(txn, store, shard, child.uuid));
    if (node && admits(*node)) {
      named.push_back({child.uuid, child.ordinal, normalize_name(node->name)});
    }
  }
  return named;
}

Result<uint64_t> tree_depth(rivize::Txn& txn, const Store& store, uint32_t shard,
                            const Uuid16& node) {
  // There is no check for cycles: a cycle runs into the limit like any long path.
  Uuid16 current = node;
  for (uint64_t depth = 1; depth <= kMaxTreeDepth; ++depth) {
    const std::vector<Neighbor> parents =
        TRY(expand_in(txn, store, shard, current, etypes::kIsPartOf));
    if (parents.empty()) return depth;
    current = parents.front().other;
  }
  return kMaxTreeDepth + 1;
}

Result<std::optional<pb::TreeNode>> get_tree(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& root, NodeTest admits) {
  return TreeReader{txn, store, shard, admits}.build_subtree({root, 0}, 0);
}

}  // namespace kelbrant::graph
