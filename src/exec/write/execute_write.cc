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
          return fail(unsupported("write execution over " + plan::debug(node)));
        }
      },
      node.node);
}

namespace {

Result<ExecOutcome> run_once(std::span<const cypher::LogicalPlan> statements, WriteRun& run) {
  if (auto known = TRY(run.first_answer())) return *std::move(known);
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
  ExecOutcome outcome{.columns = std::move(answer.columns),
                      .rows = std::move(answer.rows),
                      .summary = std::move(summary)};
  TRY(run.flush(outcome));
  return outcome;
}

}  // namespace

Result<ExecOutcome> execute_write(std::span<const cypher::LogicalPlan> statements,
                                  ExecContext& context, const WriteTarget& target) {
  Result<ExecOutcome> outcome;
  TRY(repeat_if_overtaken(context, target, [&]() -> Result<> {
    context.memory.clear();
    const bool has_applied = [&] {
      WriteRun run(target, context);
      outcome = run_once(statements, run);
      context.overlay = {};
      return run.batches_applied() > 0;
    }();
    if (outcome) return {};
    if (!has_applied) return fail(outcome.error());
    // Chunks that are committed already must not be repeated: neither here, nor by a caller whom
    // the details of the error would send to another node.
    outcome = fail(Error::unclear(outcome.error().code(), outcome.error().message()));
    return {};
  }));
  if (outcome) outcome->memory = std::move(context.memory);
  return outcome;
}

}  // namespace kelbrant::exec
