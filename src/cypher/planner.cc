#include "cypher/planner.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

#include "cypher/statement_planner.h"

namespace kelbrant::cypher {

bool Plan::write() const { return std::ranges::any_of(statements_, &LogicalPlan::write); }

Result<std::shared_ptr<const Plan>> plan_script(std::shared_ptr<const Script> script,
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
