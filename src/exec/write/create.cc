#include <optional>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "exec/write/clauses.h"
#include "exec/write/pattern.h"

namespace kelbrant::exec {
namespace {

namespace ast = cypher::ast;
namespace plan = cypher::plan;

std::optional<Slot> bind(ast::OptionalName name, Slots& slots) {
  return name ? std::optional(slots.bind(*name)) : std::nullopt;
}

template <typename Ref>
void fill(std::optional<Slot> slot, Row& row, const Ref& element) {
  if (slot) row[*slot] = RuntimeValue(element);
}

class CreateClause final : public WriteClause {
 public:
  // Elements see the names of those before them; a relationship also that of the node after it.
  CreateClause(const plan::CreateOps& create, Slots& slots, WriteRun& run) : run_(run) {
    for (const ast::PathPattern& pattern : create.patterns) {
      const ast::RelPattern* pending = nullptr;
      for (const ast::PatternElement& element : pattern.elements) {
        if (const auto* rel = std::get_if<ast::RelPattern>(&element)) {
          pending = rel;
          continue;
        }
        const auto& node = std::get<ast::NodePattern>(element);
        Step& step = steps_.emplace_back(Step{NewNode(node, slots)});
        step.node_slot = bind(node.var, slots);
        if (!pending) continue;
        step.edge.emplace(*pending, slots);
        step.edge_slot = bind(pending->var, slots);
        pending = nullptr;
      }
    }
  }

  Result<> run(ExecContext& context, std::vector<Row>& rows) override {
    for (Row& row : rows) {
      Uuid16 last;
      for (const Step& step : steps_) last = TRY(create(step, last, context, row));
    }
    return {};
  }

 private:
  // A node, with the relationship between it and the node before it.
  struct Step {
    NewNode node;
    std::optional<Slot> node_slot = {};
    std::optional<NewEdge> edge = {};
    std::optional<Slot> edge_slot = {};
  };

  Result<Uuid16> create(const Step& step, const Uuid16& last, ExecContext& context, Row& row) {
    if (!step.node.props().has_uuid()) {
      return fail(unsupported("CREATE node requires a uuid property in M1"));
    }
    const Uuid16 node = TRY(step.node.props().uuid(row, context));
    fill(step.node_slot, row, TRY(step.node.stage(node, row, run_)));
    if (!step.edge) return node;

    if (!step.edge->props().has_uuid()) {
      return fail(unsupported("CREATE edge requires a uuid property in M1"));
    }
    const Uuid16 edge = TRY(step.edge->props().uuid(row, context));
    if (!step.edge->has_type()) {
      return fail(unsupported("CREATE edge requires a relationship type"));
    }
    fill(step.edge_slot, row, TRY(step.edge->stage(edge, last, node, row, run_)));
    return node;
  }

  WriteRun& run_;
  std::vector<Step> steps_;
};

class MergeNodeClause final : public WriteClause {
 public:
  MergeNodeClause(const plan::MergeNode& merge, Slots& slots, WriteRun& run)
      : run_(run), node_(merge.pattern, slots), slot_(bind(merge.pattern.var, slots)) {}

  Result<> run(ExecContext& context, std::vector<Row>& rows) override {
    for (Row& row : rows) {
      if (!slot_) return fail(unsupported("MERGE node requires a variable"));
      if (!node_.props().has_uuid()) {
        return fail(unsupported("MERGE node requires a uuid property in M1"));
      }
      const Uuid16 uuid = TRY(node_.props().uuid(row, context));
      NodeRef node = TRY(context.load_node(uuid));
      if (node) {
        run_.summary.matched_not_created = true;
      } else {
        node = TRY(node_.stage(uuid, row, run_));
      }
      fill(slot_, row, node);
    }
    return {};
  }

 private:
  WriteRun& run_;
  const NewNode node_;
  const std::optional<Slot> slot_;
};

class MergeEdgeClause final : public WriteClause {
 public:
  MergeEdgeClause(const plan::MergeEdge& merge, Slots& slots, WriteRun& run)
      : run_(run),
        left_(merge.src.var, slots),
        right_(merge.dst.var, slots),
        edge_(merge.rel, slots),
        slot_(bind(merge.rel.var, slots)) {}

  Result<> run(ExecContext& context, std::vector<Row>& rows) override {
    for (Row& row : rows) {
      if (!edge_.props().has_uuid()) {
        return fail(unsupported("MERGE edge requires a uuid property in M1"));
      }
      const Uuid16 uuid = TRY(edge_.props().uuid(row, context));
      EdgeRef edge = TRY(context.load_edge(uuid));
      if (edge) {
        run_.summary.matched_not_created = true;
      } else {
        const Uuid16 left = TRY(left_.node_in(row));
        const Uuid16 right = TRY(right_.node_in(row));
        if (!edge_.has_type()) {
          return fail(unsupported("MERGE edge requires a relationship type"));
        }
        edge = TRY(edge_.stage(uuid, left, right, row, run_));
      }
      fill(slot_, row, edge);
    }
    return {};
  }

 private:
  // A node that an earlier clause has bound.
  struct Endpoint {
    Endpoint(ast::OptionalName name, Slots& slots)
        : name(name), slot(name ? slots.find(*name) : std::nullopt) {}

    Result<Uuid16> node_in(const Row& row) const {
      if (!name) return fail(unsupported("MERGE edge endpoint needs a variable"));
      const NodeRef* node = slot ? row[*slot].node() : nullptr;
      if (node) return (*node)->uuid;
      return fail(type_error(fmt::format("MERGE edge endpoint '{}' is not a bound node", *name)));
    }

    ast::OptionalName name;
    std::optional<Slot> slot;
  };

  WriteRun& run_;
  const Endpoint left_;
  const Endpoint right_;
  const NewEdge edge_;
  const std::optional<Slot> slot_;
};

}  // namespace

WriteClausePtr make_clause(const plan::CreateOps& create, Slots& slots, WriteRun& run) {
  return std::make_unique<CreateClause>(create, slots, run);
}

WriteClausePtr make_clause(const plan::MergeNode& merge, Slots& slots, WriteRun& run) {
  return std::make_unique<MergeNodeClause>(merge, slots, run);
}

WriteClausePtr make_clause(const plan::MergeEdge& merge, Slots& slots, WriteRun& run) {
  return std::make_unique<MergeEdgeClause>(merge, slots, run);
}

}  // namespace kelbrant::exec
