#include "exec/write/execute_write.h"

#include <utility>

#include "exec/ops/execute.h"
#include "exec/write/clauses.h"

namespace kelbrant::exec {

namespace plan = cypher::plan;

Result<WriteClausePtr> make_write_clause(const plan::Node& node, Slots& slots, WriteRun& run) {
  return std::visit(
      [&]<typename T>(const T& content) -> Result<WriteClausePtr> {
        if constexpr (requires { make_clause(content, slots, run); }) {
          return make_clause(content, slots, run);
        } else {
          return fail(ExecError::unsupported("write execution over " + plan::debug(node)));
        }
      },
      node.node);
}

namespace {

Result<ExecOutcome> run_once(std::span<const cypher::LogicalPlan> statements, WriteRun& run) {
  const auto write = [&](const plan::Node& node, Slots& slots) {
    return make_write_clause(node, slots, run);
  };
  const WriteClauses writes = write;

  Table answer;
  WriteSummaryInfo summary;
  for (const cypher::LogicalPlan& statement : statements) {
    run.summary = {};
    run.context().memory.give_back(std::exchange(answer, {}).memory);
    answer = TRY(execute(statement, run.context(), &writes));
    run.summary.rows_affected = answer.row_count;
    summary.statements.push_back(std::move(run.summary));
  }
  TRY(run.flush());
  summary.applied_index = run.applied_index();
  summary.batches_applied = run.batches_applied();
  return ExecOutcome{.columns = std::move(answer.columns),
                     .rows = std::move(answer.rows),
                     .summary = std::move(summary),
                     .read_stats = {},
                     .memory = {}};
}

}  // namespace

Result<ExecOutcome> execute_write(std::span<const cypher::LogicalPlan> statements,
                                  ExecContext& context, const WriteTarget& target) {
  while (true) {
    context.memory.clear();
    const graph::SchemaRegistry names = context.schema;
    WriteRun run(target, context);
    Result<ExecOutcome> outcome = run_once(statements, run);
    if (outcome) outcome->memory = std::move(context.memory);
    if (outcome || run.batches_applied() > 0) return outcome;

    // Edges from other shards arrive at any time. One may just have brought a name to which the
    // script has given another number. Then the batch was refused, and the script runs again.
    rivize::Txn txn = context.store.begin();
    graph::SchemaRegistry stored =
        TRY(graph::SchemaRegistry::load(txn, context.store, context.shard));
    if (stored.to_schema_map() == names.to_schema_map()) return outcome;
    context.txn = std::move(txn);
    context.schema = std::move(stored);
    context.overlay = {};
  }
}

}  // namespace kelbrant::exec
