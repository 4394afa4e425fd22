#include "graph/tree.h"

#include <algorithm>
#include <limits>
#include <unordered_set>
#include <utility>

#include "base/hash/blake3.h"
#include "base/text/text.h"
#include "graph/adjacency.h"
#include "graph/builtins/names.h"
#include "graph/records.h"
#include "graph/text/unicode.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;

Result<bool> is_linked(const ShardView& at, const Uuid16& parent, const Uuid16& child) {
  const Key link = keys::edge_key(at.shard, is_part_of_edge_uuid(parent, child));
  return TRY(at.find(Cf::kGEdge, link)).has_value();
}

// Nothing for a row without an ordinal.
Result<std::optional<TreeChild>> child_at(ByteView key, ByteView ordinal) {
  const std::optional<Uuid16> child = keys::ord_tree_child_from_key(key);
  if (!child) return fail(malformed("ord_tree key"));
  if (ordinal.size() != sizeof(uint32_t)) return std::nullopt;
  return TreeChild{load_be<uint32_t>(ordinal.data()), *child};
}

// Deleted children included.
Result<> each_child(const ShardView& at, const Uuid16& parent,
                    FunctionRef<Result<>(const TreeChild&)> visit) {
  const auto visit_row = [&](ByteView key, ByteView ordinal) -> Result<> {
    const auto child = TRY(child_at(key, ordinal));
    return child ? visit(*child) : Result<>();
  };
  return storage::scan_prefix(at.txn, at.store[Cf::kOrdTree],
                              keys::ord_tree_parent_prefix(at.shard, parent), visit_row);
}

// The ordinal of a deleted node or link stays behind.
Result<std::vector<TreeChild>> linked_children(const ShardView& at, const Uuid16& parent) {
  std::vector<TreeChild> linked;
  for (const TreeChild& child : TRY(tree_children(at, parent))) {
    if (TRY(is_linked(at, parent, child.uuid))) linked.push_back(child);
  }
  return linked;
}

struct TreeReader {
  Result<std::optional<pb::TreeNode>> build_subtree(const TreeChild& node, uint64_t depth) {
    std::optional<pb::NodeRecord> record = TRY(get_node(at, node.uuid));
    if (!record || !admits(*record)) return std::nullopt;
    pb::TreeNode tree{.uuid = node.uuid.to_bytes(),
                      .name = std::move(record->name),
                      .group_id = std::move(record->group_id),
                      .ordinal = node.ordinal};
    if (!record->labels.empty()) {
      tree.label = at.names().label_name(record->labels.front()).value_or("");
    }
    if (depth == kMaxTreeDepth || !expanded.insert(node.uuid).second) return tree;

    const std::vector<TreeChild> children = TRY(linked_children(at, node.uuid));
    for (const TreeChild& child : children) {
      if (auto subtree = TRY(build_subtree(child, depth + 1))) {
        tree.children.push_back(std::move(*subtree));
      }
    }
    return tree;
  }

  const ShardView& at;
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

Result<std::vector<TreeChild>> tree_children(const ShardView& at, const Uuid16& parent) {
  std::vector<TreeChild> children;
  TRY(each_child(at, parent, [&](const TreeChild& child) -> Result<> {
    children.push_back(child);
    return {};
  }));
  std::ranges::sort(children);
  return children;
}

uint32_t next_tree_ordinal(uint32_t ordinal) {
  return ordinal == std::numeric_limits<uint32_t>::max() ? ordinal : ordinal + 1;
}

void Siblings::add(const Siblings& others) {
  by_name.insert(others.by_name.begin(), others.by_name.end());
  next_ordinal = std::max(next_ordinal, others.next_ordinal);
  unused_ordinal = std::max(unused_ordinal, others.unused_ordinal);
}

Result<const Siblings*> KnownChildren::of(const Uuid16& parent,
                                          std::span<const std::string> names) {
  const auto [known, is_new] = known_.try_emplace(parent);
  Siblings& siblings = known->second;
  bool has_news = is_new;
  for (const std::string& name : names) has_news |= siblings.by_name.try_emplace(name).second;
  if (has_news) {
    TRY(each_child({txn_, store_, shard_}, parent,
                   [&](const TreeChild& child) { return add(parent, child, siblings); }));
  }
  return &siblings;
}

Result<bool> KnownChildren::catch_up(rivize::Txn txn) {
  std::vector<Bytes> added;
  const auto note = [&](ByteView key) {
    const auto link = keys::pair_from_key(key);
    const bool is_known = link && known_.contains(link->first);
    if (is_known && key.starts_with(keys::shard_prefix(shard_).view())) added.emplace_back(key);
  };
  const rivize::Moment earlier = txn_.moment();
  if (!txn.keys_written_since(store_[Cf::kOrdTree], earlier, note)) return false;
  txn_ = std::move(txn);
  if (!TRY(still_has_all(earlier))) return false;
  for (const Bytes& key : added) {
    const auto ordinal = TRY(txn_.find(store_[Cf::kOrdTree], key));
    if (!ordinal) continue;
    const auto child = TRY(child_at(key, *ordinal));
    const Uuid16 parent = keys::pair_from_key(key)->first;
    if (child) TRY(add(parent, *child, known_.at(parent)));
  }
  return true;
}

Result<bool> KnownChildren::still_has_all(rivize::Moment earlier) {
  const ShardView at{txn_, store_, shard_};
  for (const auto& [parent, siblings] : known_) {
    for (const auto& [name, child] : siblings.by_name) {
      if (!child) continue;
      const Key link = keys::edge_key(shard_, is_part_of_edge_uuid(parent, child->uuid));
      if (txn_.may_differ(store_[Cf::kGEdge], earlier, link) &&
          !TRY(is_linked(at, parent, child->uuid))) {
        return false;
      }
      const Key node = keys::node_key(shard_, child->uuid);
      if (!txn_.may_differ(store_[Cf::kGNode], earlier, node)) continue;
      const auto record = TRY(get_node(at, child->uuid));
      if (!record || normalize_name(record->name) != name) return false;
    }
  }
  return true;
}

Result<> KnownChildren::add(const Uuid16& parent, const TreeChild& child, Siblings& siblings) {
  const uint32_t next = next_tree_ordinal(child.ordinal);
  siblings.unused_ordinal = std::max(siblings.unused_ordinal, next);
  if (!TRY(is_linked({txn_, store_, shard_}, parent, child.uuid))) return {};
  const auto node = TRY(get_node({txn_, store_, shard_}, child.uuid));
  if (!node || !admits_(*node)) return {};
  siblings.next_ordinal = std::max(siblings.next_ordinal, next);
  const auto named = siblings.by_name.find(normalize_name(node->name));
  if (named == siblings.by_name.end()) return {};
  std::optional<TreeChild>& first = named->second;
  if (!first || child < *first) first = child;
  return {};
}

Result<uint64_t> tree_depth(const ShardView& at, const Uuid16& node) {
  // There is no check for cycles: a cycle runs into the limit like any long path.
  const uint16_t is_part_of = at.names().etype_id(etypes::kIsPartOf);
  Uuid16 current = node;
  for (uint64_t depth = 1; depth <= kMaxTreeDepth; ++depth) {
    std::optional<Uuid16> parent;
    const auto take_first = [&](const Neighbor& first) -> Result<storage::Walk> {
      parent = first.other;
      return storage::Walk::kStop;
    };
    TRY(visit_edges(at, current, storage::Role::kTarget, is_part_of, nullptr, take_first));
    if (!parent) return depth;
    current = *parent;
  }
  return kMaxTreeDepth + 1;
}

Result<std::optional<pb::TreeNode>> get_tree(const ShardView& at, const Uuid16& root,
                                             NodeTest admits) {
  return TreeReader{at, admits}.build_subtree({.uuid = root}, 0);
}

}  // namespace kelbrant::graph
