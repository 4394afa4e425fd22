// Ordered trees, such as plans and outlines. The rules of their nodes, links and ordinals are those
// of graph/tree.h.

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "graph/names.h"
#include "graph/tree.h"
#include "service/foreign_names.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "storage/uuid.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using graph::kMaxTreeDepth;
using graph::Uuid16;

edge::Status missing_node(std::string_view which) {
  return edge::not_found(fmt::format("tree {} node does not exist", which));
}

edge::Status duplicate_name(std::string_view name) {
  return edge::already_exists(
      fmt::format("a sibling named '{}' already exists under this parent", name));
}

edge::Status too_deep() {
  return edge::failed_precondition(
      fmt::format("tree depth cap of {} would be exceeded", kMaxTreeDepth));
}

// Others wait while a tree is added, and while the names of its siblings are read for a new child.
constexpr size_t kMostNodes = 10'000;

edge::Status too_many_nodes() {
  return edge::failed_precondition(
      fmt::format("a call can send at most {} tree nodes, and a node have as many children: send "
                  "the branches one after the other, and group long lists",
                  kMostNodes));
}

size_t count_nodes(const std::vector<pb::TreeChildSpec>& specs) {
  size_t count = specs.size();
  for (const pb::TreeChildSpec& spec : specs) count += count_nodes(spec.children);
  return count;
}

edge::Status empty_name() { return edge::invalid_argument("a tree node name must not be empty"); }

uint32_t next_ordinal(uint32_t largest) {
  return largest == std::numeric_limits<uint32_t>::max() ? largest : largest + 1;
}

// Adds nodes of one label and group to trees, inside the write gate.
class TreeBuilder {
 public:
  graph::Owner owner() const { return {group_id_, acl_tag_}; }

  TreeBuilder(const edge::Call& call, GroupWrite& write, std::string_view group_id,
              std::string_view label)
      : call_(call),
        write_(write),
        group_id_(group_id),
        acl_tag_(graph::AclTag::group_for(group_id).to_bytes()),
        label_(label) {}

  void add_node(const Uuid16& uuid, std::string name) {
    pb::NodeRecord node{.uuid = uuid.to_bytes(),
                        .name = std::move(name),
                        .group_id = std::string(group_id_),
                        .acl_tag = acl_tag_,
                        .created_at_us = write_.now_us};
    graph::add_label(node, label_);
    write_.add(pb::Effect::put_node(std::move(node)));
  }

  Uuid16 add_child(const Uuid16& parent, std::string name, uint32_t ordinal) {
    const Uuid16 child = storage::random_uuid();
    add_node(child, std::move(name));
    write_.add(
        pb::Effect::put_edge({.edge_uuid = graph::is_part_of_edge_uuid(parent, child).to_bytes(),
                              .etype = graph::etypes::kIsPartOf,
                              .src = parent.to_bytes(),
                              .dst = child.to_bytes(),
                              .group_id = std::string(group_id_),
                              .acl_tag = acl_tag_,
                              .t_created_us = write_.now_us}));
    write_.add(graph::build_put_tree_ordinal(parent, child, ordinal));
    return child;
  }

  Result<uint64_t> depth_of(const Uuid16& node) {
    return graph::tree_depth(write_.txn, write_.store, write_.shard, node);
  }

  // Finds or adds the children that the specs name, and theirs. `is_new` says that the parent is
  // being made by this write, and so has none yet.
  edge::Result<> add_children(const Uuid16& parent, uint64_t depth, bool is_new,
                              std::vector<pb::TreeChildSpec>& specs) {
    if (specs.empty()) return {};
    if (depth >= kMaxTreeDepth) return fail(too_deep());

    struct Sibling {
      Uuid16 uuid;
      bool is_named = false;  // by one of the specs
    };
    std::map<std::string, Sibling> siblings;
    uint32_t ordinal = 0;
    if (!is_new) {
      auto stored = TRY(graph::tree_children_named(
          write_.txn, write_.store, write_.shard, parent,
          [this](const pb::NodeRecord& node) { return covers_group(call_, node.group_id); }));
      if (!stored.empty()) ordinal = next_ordinal(stored.back().ordinal);
      for (auto& child : stored) {
        siblings.try_emplace(std::move(child.normalized_name), Sibling{child.uuid});
      }
    }

    for (pb::TreeChildSpec& spec : specs) {
      const std::string name = graph::normalize_name(spec.name);
      if (name.empty()) return fail(empty_name());
      const auto [found, added] = siblings.try_emplace(name);
      Sibling& child = found->second;
      if (child.is_named) return fail(duplicate_name(spec.name));
      child.is_named = true;
      if (added) {
        if (siblings.size() > kMostNodes) return fail(too_many_nodes());
        child.uuid = add_child(parent, std::move(spec.name), ordinal);
        ordinal = next_ordinal(ordinal);
      }
      TRY(add_children(child.uuid, depth + 1, added, spec.children));
    }
    return {};
  }

 private:
  const edge::Call& call_;
  GroupWrite& write_;
  const std::string_view group_id_;
  const Bytes acl_tag_;
  const std::string_view label_;
};

class Trees {
 public:
  explicit Trees(std::shared_ptr<Coordinator> coordinator) : coordinator_(std::move(coordinator)) {}

  // Idempotent: the nodes of a repeated tree are found again by their names.
  edge::Result<pb::TreeNode> upsert(edge::Call& call, pb::UpsertTreeRequest request) const {
    TRY(require_group("UpsertTree", request.group_id));
    const auto given = Uuid16::from_bytes(request.root_uuid);
    TRY(require(given || request.root_uuid.empty(),
                "UpsertTree: root_uuid must be empty or 16 bytes"));
    if (count_nodes(request.children) > kMostNodes) return fail(too_many_nodes());
    const auto engine =
        TRY(route_group(call, *coordinator_, "UpsertTree", request.group_id, Access::kWrite));

    const std::string_view label = label_or_default(request.label);
    const Uuid16 root =
        given ? *given : graph::tree_root_uuid(request.group_id, label, request.root_name);
    TRY(commit(*engine, request.group_id, [&](GroupWrite& write) -> edge::Result<> {
      TreeBuilder tree(call, write, request.group_id, label);
      const auto stored =
          TRY(given ? write.find_node(root) : claim_node(write, root, tree.owner()));
      if (stored && !covers_group(call, stored->group_id)) return fail(missing_node("root"));
      if (!stored && given) {
        // A relationship of the same uuid would have the same vectors.
        const auto edge = TRY(graph::get_edge(write.txn, write.store, write.shard, root));
        if (edge && !covers_group(call, edge->group_id)) return fail(missing_node("root"));
      }
      if (!stored) tree.add_node(root, std::move(request.root_name));
      const uint64_t depth = stored ? TRY(tree.depth_of(root)) : 1;
      return tree.add_children(root, depth, false, request.children);
    }));

    auto written = TRY(read_tree(call, *engine, root));
    if (!written) return fail(edge::internal("UpsertTree: the root vanished after commit"));
    return std::move(*written);
  }

  edge::Result<pb::TreeNode> add_child(const edge::Call& call, pb::AddChildRequest request) const {
    TRY(require_group("AddChild", request.group_id));
    const auto parent = Uuid16::from_bytes(request.parent_uuid);
    TRY(require(parent.has_value(), "AddChild: parent_uuid must be 16 bytes"));
    const auto engine =
        TRY(route_group(call, *coordinator_, "AddChild", request.group_id, Access::kWrite));

    const std::string_view label = label_or_default(request.label);
    return commit(*engine, request.group_id, [&](GroupWrite& write) -> edge::Result<pb::TreeNode> {
      TreeBuilder tree(call, write, request.group_id, label);
      const auto visible = [&](const pb::NodeRecord& node) {
        return covers_group(call, node.group_id);
      };
      const auto stored = TRY(write.find_node(*parent));
      if (!stored || !visible(*stored)) return fail(missing_node("parent"));
      const std::string name = graph::normalize_name(request.name);
      if (name.empty()) return fail(empty_name());
      if (TRY(tree.depth_of(*parent)) >= kMaxTreeDepth) return fail(too_deep());
      const auto siblings =
          TRY(graph::tree_children_named(write.txn, write.store, write.shard, *parent, visible));
      if (std::ranges::count(siblings, name, &graph::NamedTreeChild::normalized_name) > 0) {
        return fail(duplicate_name(request.name));
      }
      if (siblings.size() >= kMostNodes) return fail(too_many_nodes());
      const uint32_t ordinal =
          TRY(graph::next_tree_ordinal(write.txn, write.store, write.shard, *parent));
      const Uuid16 child = tree.add_child(*parent, request.name, ordinal);
      return pb::TreeNode{.uuid = child.to_bytes(),
                          .name = std::move(request.name),
                          .label = std::string(label),
                          .group_id = std::move(request.group_id),
                          .ordinal = ordinal};
    });
  }

  edge::Result<pb::TreeNode> get(edge::Call& call, const pb::GetTreeRequest& request) const {
    const auto root = Uuid16::from_bytes(request.root_uuid);
    TRY(require(root.has_value(), "GetTree: root_uuid must be 16 bytes"));
    const auto engine =
        TRY(route_group(call, *coordinator_, "GetTree", request.group_id, Access::kRead));
    auto tree = TRY(read_tree(call, *engine, *root));
    if (!tree) return fail(edge::not_found("GetTree: the root node does not exist"));
    return std::move(*tree);
  }

 private:
  static std::string_view label_or_default(std::string_view label) {
    return label.empty() ? "Plan" : label;
  }

  static edge::Result<std::optional<pb::TreeNode>> read_tree(edge::Call& call, exec::Engine& engine,
                                                             const Uuid16& root) {
    rivize::Txn txn = TRY(begin_read(engine));
    edge::Result<> room;
    const auto admits = [&](const pb::NodeRecord& node) {
      if (!room || !covers_group(call, node.group_id)) return false;
      room = call.keep(sizeof(pb::TreeNode) + node.name.size() + node.group_id.size());
      return room.has_value();
    };
    auto tree = graph::get_tree(txn, engine.store(), engine.shard(), root, admits);
    TRY(std::move(room));
    return tree;
  }

  const std::shared_ptr<Coordinator> coordinator_;
};

}  // namespace

void tree_methods(const Collaborators& node, edge::Routes& routes) {
  const Trees trees(node.coordinator);
  routes.add(pb::MemoryService::kUpsertTree, std::bind_front(&Trees::upsert, trees));
  routes.add(pb::MemoryService::kAddChild, std::bind_front(&Trees::add_child, trees));
  routes.add(pb::MemoryService::kGetTree, std::bind_front(&Trees::get, trees));
}

}  // namespace kelbrant::service
