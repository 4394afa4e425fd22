// A similarity search written out in plain Cypher,
//
//   MATCH (e:Entity) WITH e, vector.similarity.cosine(e.name_embedding, $q) AS score
//   WHERE score > $min RETURN e, score ORDER BY score DESC LIMIT $k
//
// scores every row, where one scan of the stored vectors would do. The scan takes its place only
// when it gives the same rows.

#include <algorithm>
#include <unordered_set>

#include "cypher/statement_planner.h"
#include "graph/builtins/vector_kinds.h"

namespace kelbrant::cypher {
namespace {

bool reads_nothing(const Expr& expr) {
  return reads_only(expr, [](std::string_view) { return false; });
}

bool is_variable(const Expr& expr, std::string_view name) {
  const auto* ident = ast::as<ast::Ident>(expr);
  return ident != nullptr && ident->name == name;
}

// The similarity that a projection adds to the element it passes on.
struct Similarity {
  std::string_view anchor;
  uint8_t vkind;
  const Expr* query;
  std::string_view score;
};

// Of a projection of just these two: e, vector.similarity.cosine(e.name_embedding, …) AS score
std::optional<Similarity> similarity_of(const plan::Project& project) {
  if (project.items.size() != 2 || project.distinct) return {};
  const bool swapped = ast::as<ast::Ident>(*project.items[0].expr) == nullptr;
  const plan::ProjectItem& element = project.items[swapped ? 1 : 0];
  const plan::ProjectItem& scored = project.items[swapped ? 0 : 1];
  const auto* call = ast::as<ast::FnCall>(*scored.expr);
  if (call == nullptr || call->name != "vector.similarity.cosine" || call->args.size() != 2) {
    return {};
  }
  const auto* property = ast::as<ast::Property>(*call->args[0]);
  const auto* object = property == nullptr ? nullptr : ast::as<ast::Ident>(*property->object);
  if (object == nullptr || element.name != object->name ||
      !is_variable(*element.expr, object->name) || !reads_nothing(*call->args[1])) {
    return {};
  }
  const auto vkind = plan::vector_kind(property->key);
  if (!vkind) return {};
  return Similarity{object->name, *vkind, call->args[1], scored.name};
}

// What a vector scan must look at to find the elements that the plan binds to the name: a plain
// scan of nodes, or the relationships between any two nodes.
std::optional<plan::VecTarget> target_of(const PlanNode& scan, std::string_view name) {
  if (const auto* labels = plan::as<plan::LabelScan>(scan)) {
    if (labels->var == name) return plan::NodeTarget{labels->labels};
  } else if (const auto* all = plan::as<plan::AllNodesScan>(scan)) {
    if (all->var == name) return plan::NodeTarget{};
  } else if (const auto* chain = plan::as<plan::Chain>(scan)) {
    const auto* from = plan::as<plan::AllNodesScan>(*chain->input);
    const auto* hop = plan::as<plan::Expand>(*chain->next);
    if (from != nullptr && hop != nullptr && hop->edge_var == name && !hop->edge_bound &&
        !hop->to_bound && hop->direction != ast::Direction::kUndirected && !hop->var_length) {
      return plan::EdgeTarget{hop->etypes};
    }
  }
  return {};
}

}  // namespace

std::optional<uint8_t> plan::vector_kind(std::string_view property) {
  const auto* found = std::ranges::find(graph::kVectorProperties, property);
  if (found == std::end(graph::kVectorProperties)) return {};
  return static_cast<uint8_t>(found - graph::kVectorProperties);
}

plan::Sort StatementPlanner::with_vector_scan(const plan::Sort& sort) {
  if (vector_scans_ == VectorScans::kOff) return sort;
  const auto* outer = plan::as<plan::Project>(*sort.input);
  const auto* filter = outer == nullptr ? nullptr : plan::as<plan::Filter>(*outer->input);
  const auto* inner = filter == nullptr ? nullptr : plan::as<plan::Project>(*filter->input);
  const auto found = inner == nullptr ? std::nullopt : similarity_of(*inner);
  if (!found) return sort;
  const auto target = target_of(*inner->input, found->anchor);
  const auto* threshold = ast::as<ast::Binary>(*filter->predicate);
  if (!target || threshold == nullptr || threshold->op != ast::BinOp::kGt ||
      !is_variable(*threshold->left, found->score)) {
    return sort;
  }

  // The scan binds the element and its score alone.
  const auto scanned = [&](std::string_view name) {
    return name == found->anchor || name == found->score;
  };
  std::unordered_set<std::string_view> columns;
  for (const plan::ProjectItem& item : outer->items) columns.insert(item.name);
  const auto sortable = [&](std::string_view name) {
    return scanned(name) || columns.contains(name);
  };
  if (!reads_only(*threshold->right, scanned) ||
      !std::ranges::all_of(outer->items,
                           [&](const auto& i) { return reads_only(*i.expr, scanned); }) ||
      !std::ranges::all_of(sort.keys,
                           [&](const auto& k) { return reads_only(*k.expr, sortable); })) {
    return sort;
  }

  // With a limit, the scan itself gives only the best rows. Those are the rows sought only if
  // nothing behind the scan drops or reorders any.
  if (sort.top_k != nullptr) {
    const bool by_score = sort.keys.size() == 1 && sort.keys[0].descending &&
                          is_variable(*sort.keys[0].expr, found->score);
    const bool renamed = std::ranges::any_of(outer->items, [&](const plan::ProjectItem& item) {
      return item.name == found->score && !is_variable(*item.expr, found->score);
    });
    if (!by_score || renamed || outer->distinct || !reads_nothing(*threshold->right)) return sort;
  }
  PlanNode::Variant scan;
  if (vector_scans_ == VectorScans::kExact) {
    scan = plan::CosineScan{found->anchor, *target,      found->vkind,
                            found->query,  found->score, sort.top_k};
  } else if (sort.top_k != nullptr) {
    scan = plan::HnswTopK{found->anchor, *target,      found->vkind,
                          found->query,  found->score, sort.top_k};
  } else {
    return sort;
  }
  const PlanNode* kept = make(plan::Filter{make(scan), filter->predicate});
  return {make(plan::Project{kept, outer->items, outer->distinct}), sort.keys, sort.top_k};
}

}  // namespace kelbrant::cypher
