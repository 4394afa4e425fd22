#include "exec/ops/execute.h"

#include <utility>

#include "exec/eval/expression.h"
#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

// The node that decides on the columns; null if there is none.
const plan::Node* projection_of(const plan::Node& root) {
  const plan::Node* node = &root;
  while (true) {
    if (const auto* filter = plan::as<plan::Filter>(*node)) {
      node = filter->input;
    } else if (const auto* sort = plan::as<plan::Sort>(*node)) {
      node = sort->input;
    } else if (const auto* limit = plan::as<plan::Limit>(*node)) {
      node = limit->input;
    } else {
      return plan::as<plan::Project>(*node) || plan::as<plan::Aggregate>(*node) ? node : nullptr;
    }
  }
}

// With `sort_keys`, these are filled for each row.
Result<Table> run(const plan::Node& root, ExecContext& context, const WriteClauses* writes,
                  std::vector<Row>* sort_keys) {
  Slots slots;
  const OperatorPtr op = TRY(build(root, slots, writes));
  Table table{.columns = output_columns(root)};
  std::vector<Slot> columns;
  for (const std::string& column : table.columns) columns.push_back(*slots.find(column));
  const std::vector<Slot> keys = finish_with(*op, columns);

  Row row = slots.new_row();
  op->restart();
  while (TRY(op->next(context, row))) {
    TRY(context.check_wanted());
    ++table.row_count;
    if (columns.empty()) continue;
    const Row& answer = table.rows.emplace_back(cells_of(row, columns));
    // Whoever gets the answer sees each value written out, also those that rows share.
    const uint64_t bytes = memory_of(answer);
    table.memory += bytes;
    TRY(context.memory.take(bytes));
    if (sort_keys && !keys.empty()) sort_keys->push_back(cells_of(row, keys));
  }
  return table;
}

}  // namespace

Result<Table> execute(const cypher::LogicalPlan& plan, ExecContext& context,
                      const WriteClauses* writes) {
  return run(*plan.root, context, writes, nullptr);
}

std::vector<std::string> output_columns(const plan::Node& root) {
  std::vector<std::string> columns;
  const plan::Node* projection = projection_of(root);
  if (!projection) return columns;
  if (const auto* project = plan::as<plan::Project>(*projection)) {
    for (const plan::ProjectItem& item : project->items) columns.emplace_back(item.name);
  } else {
    const auto& aggregate = *plan::as<plan::Aggregate>(*projection);
    for (const plan::ProjectItem& item : aggregate.group) columns.emplace_back(item.name);
    for (const plan::AggregateItem& item : aggregate.aggs) columns.emplace_back(item.name);
  }
  return columns;
}

Result<PartialTable> execute_partial(const cypher::LogicalPlan& plan, ExecContext& context) {
  PartialTable partial;
  partial.table = TRY(run(*plan.root, context, nullptr, &partial.sort_keys));
  const auto* sort = plan::as<plan::Sort>(*plan.root);
  const auto* limit = plan::as<plan::Limit>(*plan.root);
  if (const cypher::ast::Expr* count = sort ? sort->top_k : limit ? limit->count : nullptr) {
    const RuntimeValue value = TRY(eval_constant(*count, context));
    if (const auto* number = value.as<int64_t>()) partial.limit = std::max<int64_t>(*number, 0);
  }
  return partial;
}

}  // namespace kelbrant::exec
