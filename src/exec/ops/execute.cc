#include "exec/ops/execute.h"

#include <utility>

#include "exec/ops/operators.h"

namespace kelbrant::exec {
namespace {

// The Project or Aggregate that makes the columns; null if there is none.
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

bool begins_with_search(const plan::Node& root) {
  const plan::Node* node = &root;
  while (const plan::Node* const input = input_of(*node)) node = input;
  const auto* call = plan::as<plan::ProcedureCall>(*node);
  return call && is_fulltext_search(*call);
}

Uuid16 uuid_of(const RuntimeValue& element) {
  return element.node() ? (*element.node())->uuid : (*element.edge())->uuid;
}

// Fills the sort keys and hits of `partial`, unless it is null.
Result<Table> run(const plan::Node& root, ExecContext& context, const WriteClauses* writes,
                  PartialTable* partial) {
  Slots slots;
  const OperatorPtr op = TRY(build(root, slots, writes));
  Table table{.columns = output_columns(root)};
  std::vector<Slot> columns;
  for (const std::string& column : table.columns) columns.push_back(*slots.find(column));
  if (columns.empty() && !writes) columns = slots.all();
  // After an aggregation there is none.
  const std::optional<Slot> hit =
      partial && begins_with_search(root) ? slots.find(kHitName) : std::nullopt;
  std::vector<Slot> read = columns;
  if (hit) read.push_back(*hit);
  const std::vector<Slot> keys = finish_with(*op, read);

  Row row = slots.new_row();
  op->restart();
  while (TRY(op->next(context, row))) {
    TRY(context.check_wanted());
    ++table.row_count;
    if (columns.empty()) continue;
    const Row& answer = table.rows.emplace_back(cells_of(row, columns));
    // Values that rows share count each time, because the answer has each of them written out.
    uint64_t bytes = sizeof(Row);
    for (const RuntimeValue& value : answer) bytes += value.memory_in_answer();
    table.memory += bytes;
    TRY(context.memory.take(bytes));
    if (partial && !keys.empty()) partial->sort_keys.push_back(cells_of(row, keys));
    if (hit) partial->hits.push_back(uuid_of(row[*hit]));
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
  const auto* sort = plan::as<plan::Sort>(*plan.root);
  const auto* limit = plan::as<plan::Limit>(*plan.root);
  // The best hits are known only once all shards have answered, so no shard may apply the LIMIT.
  plan::Node root = *plan.root;
  if (sort && begins_with_search(root)) {
    std::get<plan::Sort>(root.node).top_k = nullptr;
  } else if (limit && begins_with_search(root)) {
    root = *limit->input;
  }
  PartialTable partial;
  context.asks_all_shards = true;
  partial.table = TRY(run(root, context, nullptr, &partial));
  if (begins_with_search(root)) partial.text_hits = std::move(context.text_hits);
  if (limit) partial.limit = TRY(row_limit(*limit->count, Below::kReads, context));
  if (sort && sort->top_k) partial.limit = TRY(top_k(*sort->top_k, Below::kReads, context));
  return partial;
}

}  // namespace kelbrant::exec
