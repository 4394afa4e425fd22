// Ordered trees, such as plans and outlines. The rules of their nodes, links and ordinals are those
// of graph/tree.h.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "graph/builtins/names.h"
#include "graph/tree.h"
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

// Others wait while a tree is added.
constexpr size_t kMostNodes = 10'000;

size_t count_nodes(const std::vector<pb::TreeChildSpec>& specs) {
  size_t count = specs.size();
  for (const pb::TreeChildSpec& spec : specs) count += count_nodes(spec.children);
  return count;
}

std::vector<std::string> names_of(const std::vector<pb::TreeChildSpec>& specs) {
  std::vector<std::string> names;
  for (const pb::TreeChildSpec& spec : specs) names.push_back(graph::normalize_name(spec.name));
  return names;
}

edge::Status empty_name() { return edge::invalid_argument("a tree node name must not be empty"); }

// Adds nodes of one label and group to trees, inside the write gate.
class TreeBuilder {
 public:
  graph::Owner owner() const { return {group_id_, acl_tag_}; }

  TreeBuilder(exec::Batch& batch, graph::KnownChildren& children, std::string_view group_id,
              std::string_view label)
      : batch_(batch),
        children_(children),
        group_id_(group_id),
        acl_tag_(graph::AclTag::group_for(group_id).to_bytes()),
        label_(label) {}

  void add_node(const Uuid16& uuid, std::string name) {
    pb::NodeRecord node{.uuid = uuid.to_bytes(),
                        .labels = {batch_.at.names().label_id(label_)},
                        .name = std::move(name),
                        .group_id = std::string(group_id_),
                        .acl_tag = acl_tag_,
                        .created_at_us = batch_.created_at_us};
    batch_.add(pb::Effect::put_node(std::move(node)));
  }

  Uuid16 add_child(const Uuid16& parent, std::string name, uint32_t ordinal) {
    const Uuid16 child = storage::random_uuid();
    add_node(child, std::move(name));
    batch_.add(
        pb::Effect::put_edge({.edge_uuid = graph::is_part_of_edge_uuid(parent, child).to_bytes(),
                              .etype = batch_.at.names().etype_id(graph::etypes::kIsPartOf),
                              .src = parent.to_bytes(),
                              .dst = child.to_bytes(),
                              .group_id = std::string(group_id_),
                              .acl_tag = acl_tag_,
                              .t_created_us = batch_.created_at_us}));
    batch_.add(graph::build_put_tree_ordinal(parent, child, ordinal));
    return child;
  }

  // Finds or adds the children that the specs name, and theirs. `is_new` says that the parent is
  // being made by this write, and so has none yet.
  edge::Result<> add_children(const Uuid16& parent, uint64_t depth, bool is_new,
                              const std::vector<pb::TreeChildSpec>& specs) {
    if (specs.empty()) return {};
    if (depth >= kMaxTreeDepth) return fail(too_deep());

    const std::vector<std::string> names = names_of(specs);
    graph::Siblings& siblings = siblings_[parent];
    if (!is_new) siblings.add(*TRY(children_.of(parent, names)));
    std::unordered_set<std::string_view> named;
    for (size_t i = 0; i < specs.size(); ++i) {
      if (names[i].empty()) return fail(empty_name());
      if (!named.insert(names[i]).second) return fail(duplicate_name(specs[i].name));
      std::optional<graph::TreeChild>& child = siblings.by_name[names[i]];
      const bool is_added = !child;
      if (is_added) {
        const uint32_t ordinal = siblings.next_ordinal;
        child = {ordinal, add_child(parent, specs[i].name, ordinal)};
        siblings.next_ordinal = graph::next_tree_ordinal(ordinal);
      }
      TRY(add_children(child->uuid, depth + 1, is_added, specs[i].children));
    }
    return {};
  }

 private:
  exec::Batch& batch_;
  graph::KnownChildren& children_;
  const std::string_view group_id_;
  const Bytes acl_tag_;
  const std::string_view label_;
  // With those that are being added. If others overtake this write, it is built anew without them.
  std::unordered_map<Uuid16, graph::Siblings> siblings_;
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
    if (count_nodes(request.children) > kMostNodes) {
      return fail(edge::failed_precondition(fmt::format(
          "a call can send at most {} tree nodes: send the branches one after the other",
          kMostNodes)));
    }
    const auto engine =
        TRY(route_group(call, *coordinator_, "UpsertTree", request.group_id, Access::kWrite));

    const std::string_view label = label_or_default(request.label);
    TRY(engine->add_names(request.group_id, {&label, 1}, {}));
    const Uuid16 root =
        given ? *given : graph::tree_root_uuid(request.group_id, label, request.root_name);
    const auto read = [&](graph::KnownChildren& children) {
      return read_ahead(children, root, request.children);
    };
    TRY(change(call, *engine, request.group_id, read,
               [&](exec::Batch& batch, graph::KnownChildren& children) -> edge::Result<> {
                 TreeBuilder tree(batch, children, request.group_id, label);
                 auto stored = TRY(graph::get_node(batch.at, root));
                 if (!given) stored = tree.owner().own(std::move(stored));
                 if (stored && !covers_group(call, stored->group_id))
                   return fail(missing_node("root"));
                 if (!stored && given) {
                   // A relationship of the same uuid would have the same vectors.
                   const auto edge = TRY(graph::get_edge(batch.at, root));
                   if (edge && !covers_group(call, edge->group_id))
                     return fail(missing_node("root"));
                 }
                 if (!stored && !given) TRY(batch.make_room(root, tree.owner()));
                 if (!stored) tree.add_node(root, request.root_name);
                 const uint64_t depth = stored ? TRY(graph::tree_depth(batch.at, root)) : 1;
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
    TRY(engine->add_names(request.group_id, {&label, 1}, {}));
    pb::TreeNode added{
        .name = request.name, .label = std::string(label), .group_id = request.group_id};
    const std::string name = graph::normalize_name(request.name);
    const auto siblings_in = [&](graph::KnownChildren& children) {
      return children.of(*parent, {&name, 1});
    };
    TRY(change(call, *engine, request.group_id, siblings_in,
               [&](exec::Batch& batch, graph::KnownChildren& children) -> edge::Result<> {
                 const auto stored = TRY(graph::get_node(batch.at, *parent));
                 if (!stored || !covers_group(call, stored->group_id))
                   return fail(missing_node("parent"));
                 if (name.empty()) return fail(empty_name());
                 if (TRY(graph::tree_depth(batch.at, *parent)) >= kMaxTreeDepth) {
                   return fail(too_deep());
                 }
                 const graph::Siblings& siblings = *TRY(siblings_in(children));
                 if (siblings.by_name.at(name)) return fail(duplicate_name(request.name));
                 TreeBuilder tree(batch, children, request.group_id, label);
                 added.ordinal = siblings.unused_ordinal;
                 added.uuid = tree.add_child(*parent, request.name, added.ordinal).to_bytes();
                 return {};
               }));
    return added;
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

  // Commits what `build` adds to a tree. The children that it has to know are read before the write
  // gate: `read` asks for them.
  template <typename Read, typename Build>
  static edge::Result<> change(const edge::Call& call, exec::Engine& engine,
                               std::string_view group_id, Read read, Build build) {
    const auto is_visible = [&](const pb::NodeRecord& record) {
      return covers_group(call, record.group_id);
    };
    for (bool is_done = false; !is_done;) {
      TRY(check_waiting(call));
      rivize::Txn txn = TRY(begin_read(engine));
      graph::KnownChildren children(std::move(txn), engine.store(), engine.shard(), is_visible);
      TRY(read(children));
      is_done = TRY(commit(call, engine, group_id, [&](exec::Batch& batch) -> edge::Result<bool> {
        if (!TRY(children.catch_up(engine.store().begin()))) return false;
        TRY(build(batch, children));
        return true;
      }));
    }
    return {};
  }

  // The children of the node, and of those below it that the specs name.
  static Result<> read_ahead(graph::KnownChildren& children, const Uuid16& node,
                             const std::vector<pb::TreeChildSpec>& specs) {
    if (specs.empty()) return {};
    const std::vector<std::string> names = names_of(specs);
    const graph::Siblings& siblings = *TRY(children.of(node, names));
    for (size_t i = 0; i < specs.size(); ++i) {
      const std::optional<graph::TreeChild>& child = siblings.by_name.at(names[i]);
      if (child) TRY(read_ahead(children, child->uuid, specs[i].children));
    }
    return {};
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
    auto tree = graph::get_tree(engine.at(txn), root, admits);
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
