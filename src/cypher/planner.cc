#include "cypher/planner.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

#include "cypher/statement_planner.h"

namespace kelbrant::cypher {

PlanError PlanError::unsupported_merge_shape(size_t elements) {
  return {Kind::kUnsupportedMergeShape,
          fmt::format("unsupported MERGE pattern shape: expected a single node or a single edge "
                      "(node-rel-node), got {} pattern elements",
                      elements)};
}

PlanError PlanError::no_preceding_clause(std::string_view keyword) {
  return {Kind::kNoPrecedingClause,
          fmt::format("{} has no preceding clause to read rows from", keyword)};
}

PlanError PlanError::unsupported_in_chunked_body(const ast::Clause& clause) {
  return {Kind::kUnsupportedInChunkedBody,
          fmt::format("clause not supported inside a chunked (CALL ... IN TRANSACTIONS) subquery "
                      "body: {}",
                      debug(clause))};
}

PlanError PlanError::restated_bound_variable(std::string_view name) {
  return {
      Kind::kRestatedBoundVariable,
      fmt::format("restating bound variable '{}' in a single-node pattern is not supported in M1",
                  name)};
}

bool Plan::write() const { return std::ranges::any_of(statements_, &LogicalPlan::write); }

Result<std::shared_ptr<const Plan>, PlanError> plan_script(std::shared_ptr<const Script> script,
                                                           VectorScans vector_scans) {
  const auto plan = std::make_shared<Plan>();
  Arena& arena = plan->arena_;
  std::vector<LogicalPlan> statements;
  for (const ast::Statement& statement : script->statements()) {
    const bool write = is_write(statement);
    const plan::Node* root = nullptr;
    if (const auto* query = std::get_if<ast::Query>(&statement)) {
      StatementPlanner planner(write ? VectorScans::kOff : vector_scans, arena);
      root = TRY(planner.plan(query->clauses));
    } else {
      std::string reason;
      if (const auto* create = std::get_if<ast::CreateIndex>(&statement)) {
        reason = fmt::format("CREATE {}INDEX {}", create->fulltext ? "FULLTEXT " : "",
                             create->definition);
      } else {
        reason = fmt::format("DROP INDEX {}", std::get<ast::DropIndex>(statement).name);
      }
      root = arena.make(plan::Node{plan::NoOp{arena.copy(reason)}});
    }
    statements.push_back({root, write});
  }
  plan->statements_ = arena.copy(statements);
  plan->script_ = std::move(script);
  return plan;
}

}  // namespace kelbrant::cypher
