#include "exec/fanout.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "exec/eval/aggregate.h"
#include "exec/eval/operators.h"
#include "exec/key_index.h"
#include "exec/ops/operators.h"
#include "exec/ops/order.h"

namespace kelbrant::exec {
namespace {

namespace ast = cypher::ast;
namespace plan = cypher::plan;

Bytes key_of(const Row& row, size_t columns) {
  Bytes key;
  for (size_t i = 0; i < columns; ++i) {
    encode_key(row[i], key);
    key.push_back('\xff');
  }
  return key;
}

// The shards' rows one after the other, with their hits and sort keys if there are any.
struct Rows {
  explicit Rows(std::vector<PartialTable> shards) {
    for (PartialTable& shard : shards) {
      std::ranges::move(shard.table.rows, std::back_inserter(rows));
      std::ranges::move(shard.sort_keys, std::back_inserter(sort_keys));
      std::ranges::move(shard.hits, std::back_inserter(hits));
    }
  }

  // Each shard has found as many hits as were asked for. The best of them all stay, and come first.
  Result<> keep_best_hits(const std::stop_token& caller) {
    if (hits.empty()) return {};
    constexpr ast::SortKey kBestFirst{.expr = nullptr, .descending = true};
    std::vector<size_t> order = TRY(ordered(hits, {&kBestFirst, 1}, caller));
    int64_t count = 0;
    for (size_t i = 0; i < order.size(); ++i) {
      const Row& hit = hits[order[i]];
      if (i == 0 || !values_equal(hit[1], hits[order[i - 1]][1])) ++count;
      if (count > *hit[2].as<int64_t>()) order.resize(i);
    }
    rows = picked(rows, order);
    if (!sort_keys.empty()) sort_keys = picked(sort_keys, order);
    return {};
  }

  Result<> remove_duplicates(const std::stop_token& caller) {
    KeyIndex seen;
    size_t kept = 0;
    for (size_t i = 0; i < rows.size(); ++i) {
      TRY(check_wanted(caller));
      if (!seen.add(key_of(rows[i], rows[i].size())).is_new) continue;
      std::swap(rows[kept], rows[i]);
      if (!sort_keys.empty()) std::swap(sort_keys[kept], sort_keys[i]);
      ++kept;
    }
    rows.resize(kept);
    if (!sort_keys.empty()) sort_keys.resize(kept);
    return {};
  }

  Result<> sort(std::span<const ast::SortKey> keys, const std::stop_token& caller) {
    if (!sort_keys.empty()) rows = picked(rows, TRY(ordered(sort_keys, keys, caller)));
    return {};
  }

  // The places of the rows with these values, in the order of the keys.
  static Result<std::vector<size_t>> ordered(const std::vector<Row>& values,
                                             std::span<const ast::SortKey> keys,
                                             const std::stop_token& caller) {
    std::vector<size_t> order(values.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    merge_sort(order, 0, [&](size_t a, size_t b) {
      if (caller.stop_requested()) return false;
      for (size_t i = 0; i < keys.size(); ++i) {
        const auto key_order = cmp_key(values[a][i], values[b][i], keys[i].descending);
        if (key_order != 0) return key_order < 0;
      }
      return false;
    });
    TRY(check_wanted(caller));
    return order;
  }

  static std::vector<Row> picked(std::vector<Row>& rows, const std::vector<size_t>& places) {
    std::vector<Row> picked;
    picked.reserve(places.size());
    for (const size_t place : places) picked.push_back(std::move(rows[place]));
    return picked;
  }

  std::vector<Row> rows;
  std::vector<Row> sort_keys;
  std::vector<Row> hits;
};

Error not_mergeable(std::string_view why) {
  return {Error::kInternal,
          fmt::format("cross-shard aggregate cannot be merged from per-shard partials: {}; scope "
                      "the query with a group_id",
                      why)};
}

// The function that makes one value of the shards' values.
Result<AggregateFunction> merging_function(const ast::Expr& column) {
  const auto* call = ast::as<ast::FnCall>(column);
  const auto function = call ? aggregate_function(call->name) : std::nullopt;
  if (!function) return fail(not_mergeable("an aggregate nested inside a larger expression"));
  if (function == AggregateFunction::kAvg) {
    return fail(not_mergeable("avg() (a mean of per-shard means is not the global mean)"));
  }
  if (call->distinct) {
    return fail(not_mergeable(
        fmt::format("DISTINCT {}() (a value on two shards would be double-counted)", call->name)));
  }
  return function == AggregateFunction::kCount ? AggregateFunction::kSum : *function;
}

Result<std::vector<Row>> merge_groups(const plan::Aggregate& aggregate, std::vector<Row> rows,
                                      const std::stop_token& caller) {
  std::vector<AggregateFunction> functions;
  for (const plan::AggregateItem& item : aggregate.aggs) {
    functions.push_back(TRY(merging_function(*item.expr)));
  }

  // The first row of each group, in which the aggregates are replaced at the end.
  const size_t group_columns = aggregate.group.size();
  std::vector<Row> groups;
  std::vector<std::vector<Accumulator>> states;
  KeyIndex keys;
  for (Row& row : rows) {
    TRY(check_wanted(caller));
    const auto [group, is_new] = keys.add(key_of(row, group_columns));
    if (is_new) states.emplace_back(functions.size());
    for (size_t i = 0; i < functions.size(); ++i) {
      const RuntimeValue& part = row[group_columns + i];
      Accumulator& state = states[group][i];
      if (functions[i] == AggregateFunction::kCollect && part.list()) {
        for (const RuntimeValue& item : *part.list()) TRY(state.add(functions[i], item));
      } else {
        TRY(state.add(functions[i], part));
      }
    }
    if (is_new) groups.push_back(std::move(row));
  }
  for (size_t group = 0; group < groups.size(); ++group) {
    for (size_t i = 0; i < functions.size(); ++i) {
      groups[group][group_columns + i] = states[group][i].result(functions[i]);
    }
  }
  return groups;
}

// Whether the rows depend on the shard. Expressions read only the elements that they are given.
bool reads_graph(const plan::Node* node) {
  for (; node; node = input_of(*node)) {
    if (const auto* chain = plan::as<plan::Chain>(*node)) {
      if (reads_graph(chain->next)) return true;
    } else if (const auto* call = plan::as<plan::ProcedureCall>(*node)) {
      if (is_fulltext_search(*call)) return true;
    } else if (plan::as<plan::Optional>(*node)) {
      return true;
    } else if (!input_of(*node) && !plan::as<plan::Unwind>(*node) && !plan::as<plan::NoOp>(*node)) {
      return true;
    }
  }
  return false;
}

// Whether the expression, over the rows of `input`, always gives elements of the graph: no two
// shards have the same one.
bool is_element(const ast::Expr& expr, const plan::Node* input) {
  const ast::Expr* value = &expr;
  const auto name = [&]() -> std::optional<std::string_view> {
    const auto* call = ast::as<ast::FnCall>(*value);
    const bool takes_apart = call && (call->name == "nodes" || call->name == "relationships");
    const auto* variable = ast::as<ast::Ident>(takes_apart ? *call->args.front() : *value);
    return variable ? std::optional(variable->name) : std::nullopt;
  };
  for (; name() && input; input = input_of(*input)) {
    if (const auto* project = plan::as<plan::Project>(*input)) {
      const auto item = std::ranges::find(project->items, *name(), &plan::ProjectItem::name);
      if (item != project->items.end()) value = item->expr;
    } else if (const auto* unwind = plan::as<plan::Unwind>(*input)) {
      if (unwind->alias == *name()) value = unwind->expr;
    } else if (const auto* optional = plan::as<plan::Optional>(*input)) {
      // Each shard may have a null.
      if (std::ranges::find(optional->binds, *name()) != optional->binds.end()) return false;
    }
  }
  return name().has_value();
}

// Fails if the rows that this clause gives on each shard are not, together, those that it would
// give on a single one.
Result<> check_mergeable(const plan::Node& clause) {
  if (plan::as<plan::Aggregate>(clause)) {
    return fail(not_mergeable("a WITH-aggregate precedes the final RETURN"));
  }
  if (plan::as<plan::Sort>(clause) || plan::as<plan::Limit>(clause)) {
    return fail(not_mergeable("a WITH has an ORDER BY or LIMIT"));
  }
  const auto* project = plan::as<plan::Project>(clause);
  if (project && project->distinct &&
      std::ranges::none_of(project->items, [&](const plan::ProjectItem& item) {
        return is_element(*item.expr, project->input);
      })) {
    return fail(not_mergeable("a WITH DISTINCT has no column of nodes or relationships"));
  }
  const auto* optional = plan::as<plan::Optional>(clause);
  if (optional && !reads_graph(optional->input)) {
    return fail(not_mergeable("no MATCH precedes an OPTIONAL MATCH"));
  }
  return {};
}

bool is_distinct_return(const cypher::Plan& plan) {
  const auto* query = std::get_if<ast::Query>(&plan.script().statements().back());
  const auto* last = query ? std::get_if<ast::Return>(&query->clauses.back().node) : nullptr;
  return last && last->distinct;
}

}  // namespace

bool reads_graph(const cypher::Plan& plan) {
  return !plan.statements().empty() && reads_graph(plan.statements().back().root);
}

Result<PartialTable> execute_partial(const cypher::Plan& plan, ExecContext& context) {
  PartialTable answer;
  for (const cypher::LogicalPlan& statement : plan.statements()) {
    context.memory.give_back(std::exchange(answer, {}).table.memory);
    answer = TRY(execute_partial(statement, context));
  }
  return answer;
}

Result<Table> merge_fanout(const cypher::Plan& plan, std::vector<PartialTable> shards,
                           const std::stop_token& caller) {
  if (plan.statements().empty() || shards.empty()) return Table();
  const plan::Node& root = *plan.statements().back().root;
  const auto* sort = plan::as<plan::Sort>(root);
  const bool has_order = sort || plan::as<plan::Limit>(root);
  const plan::Node& projection = has_order ? *input_of(root) : root;

  // Before anything stored is read, every shard has the same rows.
  for (const plan::Node* node = input_of(projection); node && reads_graph(node);
       node = input_of(*node)) {
    TRY(check_mergeable(*node));
  }
  const auto* aggregate = plan::as<plan::Aggregate>(projection);
  if (aggregate && is_distinct_return(plan)) {
    return fail(not_mergeable("RETURN DISTINCT with an aggregate"));
  }
  if (aggregate && has_order) {
    return fail(not_mergeable("ORDER BY / LIMIT on the aggregate"));
  }

  Table merged{.columns = std::move(shards.front().table.columns)};
  const std::optional<uint64_t> limit = shards.front().limit;
  Rows rows(std::move(shards));
  if (aggregate) {
    merged.rows = TRY(merge_groups(*aggregate, std::move(rows.rows), caller));
    merged.row_count = merged.rows.size();
    return merged;
  }
  TRY(rows.keep_best_hits(caller));
  const auto* project = plan::as<plan::Project>(projection);
  if (project && project->distinct) TRY(rows.remove_duplicates(caller));
  if (sort) TRY(rows.sort(sort->keys, caller));
  if (limit && rows.rows.size() > *limit) rows.rows.resize(*limit);
  merged.rows = std::move(rows.rows);
  merged.row_count = merged.rows.size();
  return merged;
}

}  // namespace kelbrant::exec
