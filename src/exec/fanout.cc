#include "exec/fanout.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <variant>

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
      std::ranges::move(shard.text_hits.hits, std::back_inserter(text_hits.hits));
      text_hits.limit = std::max(text_hits.limit, shard.text_hits.limit);
    }
  }

  // Each shard has found as many hits as were asked for. Of the rows, those that come from the best
  // of them all stay, and are ordered like these unless they have an order already.
  Result<> keep_best_hits(bool is_sorted, const std::stop_token& caller) {
    if (hits.empty()) return {};
    merge_sort(text_hits.hits, 0, [](const auto& a, const auto& b) { return a.score > b.score; });
    std::unordered_map<Uuid16, size_t> places;
    for (const index::TextHit& hit : text_hits.hits) {
      if (places.size() < text_hits.limit) places.try_emplace(hit.element, places.size());
    }
    std::vector<size_t> order;
    for (size_t i = 0; i < hits.size(); ++i) {
      if (places.contains(hits[i])) order.push_back(i);
    }
    if (!is_sorted) {
      merge_sort(order, 0, [&](size_t a, size_t b) {
        return !caller.stop_requested() && places.at(hits[a]) < places.at(hits[b]);
      });
    }
    TRY(check_wanted(caller));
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
    if (sort_keys.empty()) return {};
    std::vector<size_t> order(sort_keys.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    merge_sort(order, 0, [&](size_t a, size_t b) {
      if (caller.stop_requested()) return false;
      for (size_t i = 0; i < keys.size(); ++i) {
        const auto key_order = cmp_key(sort_keys[a][i], sort_keys[b][i], keys[i].descending);
        if (key_order != 0) return key_order < 0;
      }
      return false;
    });
    TRY(check_wanted(caller));
    rows = picked(rows, order);
    return {};
  }

  static std::vector<Row> picked(std::vector<Row>& rows, const std::vector<size_t>& places) {
    std::vector<Row> picked;
    picked.reserve(places.size());
    for (const size_t place : places) picked.push_back(std::move(rows[place]));
    return picked;
  }

  std::vector<Row> rows;
  std::vector<Row> sort_keys;
  TextHits text_hits;
  std::vector<Uuid16> hits;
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
  switch (*function) {
    case AggregateFunction::kCount:
    case AggregateFunction::kSum:
    case AggregateFunction::kMin:
    case AggregateFunction::kMax:
    case AggregateFunction::kCollect:
      break;
    case AggregateFunction::kAvg:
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

// Goes through a statement in the order of its clauses, and fails where the rows that they give on
// each shard are not, together, those that they would give on a single one. Before anything stored
// is read, every shard has the same rows.
class ClauseCheck {
 public:
  // All clauses up to this one.
  Result<> check(const plan::Node* last) {
    std::vector<const plan::Node*> clauses;
    for (; last; last = input_of(*last)) clauses.push_back(last);
    for (; !clauses.empty(); clauses.pop_back()) {
      TRY(std::visit([&](const auto& clause) { return add(clause); }, clauses.back()->node));
      is_first_ = false;
    }
    return {};
  }

  // Whether the rows depend on the shard.
  bool reads_graph() const { return reads_graph_; }
  // Whether each shard has put its own rows in order.
  bool is_sorted() const { return is_sorted_; }
  // Whether the rows come from the hits of a full-text search.
  bool searches() const { return searches_; }
  // Of equal rows each shard keeps the first, which has to be that of the best hit.
  Result<> may_be_distinct() const {
    if (!searches_ || !is_sorted_) return {};
    return fail(not_mergeable("a DISTINCT follows a full-text search and the ORDER BY of a WITH"));
  }

 private:
  // --- Clauses that find elements ---

  Result<> add(const plan::LabelScan& scan) { return begin(scan.var); }
  Result<> add(const plan::AllNodesScan& scan) { return begin(scan.var); }
  Result<> add(const plan::RangeIndexScan& scan) { return begin(scan.var); }
  Result<> add(const plan::CosineScan& scan) { return begin(scan.anchor_var); }
  Result<> add(const plan::HnswTopK& scan) { return begin(scan.anchor_var); }

  Result<> add(const plan::UuidSeek& seek) {
    // What a shard has found is found again there: {uuid: n.uuid}
    const auto* uuid = ast::as<ast::Property>(*seek.uuid);
    const bool is_known = uuid && uuid->key == "uuid" && is_element(*uuid->object);
    if (!is_known) return begin(seek.var);
    elements_.insert(seek.var);
    return {};
  }

  Result<> add(const plan::EdgeUuidSeek& seek) {
    // In (a)-[{uuid: …}]->(a) it is the source that binds the target.
    const bool is_dst_known = seek.dst_bound && seek.dst_var != seek.src_var;
    if (!seek.edge_bound && !seek.src_bound && !is_dst_known) TRY(begin(seek.edge_var));
    bind({seek.edge_var, seek.src_var, seek.dst_var});
    return {};
  }

  Result<> add(const plan::ProcedureCall& call) {
    if (!is_fulltext_search(call)) return {};
    // Which hits are the best of all shards is found out once, not for each row.
    if (!is_first_) return fail(not_mergeable("a full-text search follows other clauses"));
    searches_ = true;
    if (call.yields.empty()) bind({"node", "relationship"});
    for (const ast::YieldItem& item : call.yields) {
      if (item.field != "score") bind({item.alias.value_or(item.field)});
    }
    return begin({});
  }

  Result<> add(const plan::Expand& hop) {
    bind({hop.to_var, hop.edge_var, hop.path_var});
    return {};
  }

  // --- Clauses around others ---

  Result<> add(const plan::Chain& chain) { return check(chain.next); }

  Result<> add(const plan::Optional& optional) {
    if (!std::exchange(reads_graph_, true)) {
      return fail(not_mergeable("no MATCH precedes an OPTIONAL MATCH"));
    }
    auto known = elements_;
    TRY(check(optional.pattern));
    // What the pattern looked for may be null on each shard.
    elements_ = std::move(known);
    return {};
  }

  // --- Clauses that work on all rows ---

  Result<> add(const plan::Aggregate&) {
    return refuse("a WITH-aggregate precedes the final RETURN");
  }
  Result<> add(const plan::Limit&) { return refuse("a WITH has a LIMIT"); }
  Result<> add(const plan::Sort& sort) {
    if (sort.top_k) return refuse("a WITH has a LIMIT");
    is_sorted_ = reads_graph_;
    return {};
  }

  Result<> add(const plan::Project& project) {
    std::vector<std::string_view> elements;
    for (const plan::ProjectItem& item : project.items) {
      if (is_element(*item.expr)) elements.push_back(item.name);
    }
    if (project.distinct) TRY(may_be_distinct());
    if (project.distinct && elements.empty()) {
      TRY(refuse("a WITH DISTINCT has no column of nodes or relationships"));
    }
    for (const plan::ProjectItem& item : project.items) elements_.erase(item.name);
    elements_.insert(elements.begin(), elements.end());
    return {};
  }

  // --- Clauses that work on each row alone ---

  Result<> add(const plan::Unwind& unwind) {
    const bool gives_elements = is_element(*unwind.expr);
    elements_.erase(unwind.alias);
    if (gives_elements) elements_.insert(unwind.alias);
    return {};
  }

  Result<> add(const plan::Filter&) { return {}; }
  Result<> add(const plan::NoOp&) { return {}; }

  // --- All others ---

  template <typename Clause>
  Result<> add(const Clause&) {
    return fail(not_mergeable("a clause that only one shard can answer"));
  }

  Result<> refuse(std::string_view why) const {
    if (!reads_graph_) return {};
    return fail(not_mergeable(why));
  }

  // For a clause that starts from all that the shard has. A second one would miss the rows with
  // elements of two shards.
  Result<> begin(ast::OptionalName name) {
    TRY(refuse("its patterns are not connected"));
    reads_graph_ = true;
    bind({name});
    return {};
  }

  void bind(std::initializer_list<ast::OptionalName> names) {
    for (const ast::OptionalName& name : names) {
      if (name) elements_.insert(*name);
    }
  }

  // Whether the value is always an element of the graph, or a list or path of some. No two shards
  // have the same.
  bool is_element(const ast::Expr& expr) const {
    const auto* call = ast::as<ast::FnCall>(expr);
    const bool takes_apart =
        call && call->args.size() == 1 && (call->name == "nodes" || call->name == "relationships");
    const auto* name = ast::as<ast::Ident>(takes_apart ? *call->args.front() : expr);
    return name && elements_.contains(name->name);
  }

  bool is_first_ = true;  // the clause that is looked at
  bool reads_graph_ = false;
  bool is_sorted_ = false;
  bool searches_ = false;
  std::unordered_set<std::string_view> elements_;  // the names that stand for elements
};

bool is_distinct_return(const cypher::Plan& plan) {
  const auto* query = std::get_if<ast::Query>(&plan.script().statements().back());
  const auto* last = query ? std::get_if<ast::Return>(&query->clauses.back().node) : nullptr;
  return last && last->distinct;
}

}  // namespace

bool reads_graph(const cypher::Plan& plan) {
  ClauseCheck clauses;
  if (plan.statements().empty()) return false;
  return !clauses.check(plan.statements().back().root) || clauses.reads_graph();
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
  const auto* aggregate = plan::as<plan::Aggregate>(projection);
  const auto* project = plan::as<plan::Project>(projection);

  ClauseCheck clauses;
  TRY(clauses.check(aggregate || project ? input_of(projection) : &projection));
  if (aggregate && is_distinct_return(plan)) {
    return fail(not_mergeable("RETURN DISTINCT with an aggregate"));
  }
  if (aggregate && has_order) {
    return fail(not_mergeable("ORDER BY / LIMIT on the aggregate"));
  }

  if (aggregate && clauses.searches()) {
    return fail(not_mergeable("an aggregate over a full-text search"));
  }
  if (project && project->distinct) TRY(clauses.may_be_distinct());

  Table merged{.columns = std::move(shards.front().table.columns)};
  const std::optional<uint64_t> limit = shards.front().limit;
  if (limit && !sort && clauses.is_sorted()) {
    return fail(not_mergeable("a LIMIT follows the ORDER BY of a WITH"));
  }
  Rows rows(std::move(shards));
  if (aggregate) {
    merged.rows = TRY(merge_groups(*aggregate, std::move(rows.rows), caller));
    merged.row_count = merged.rows.size();
    return merged;
  }
  TRY(rows.keep_best_hits(clauses.is_sorted(), caller));
  if (project && project->distinct) TRY(rows.remove_duplicates(caller));
  if (sort) TRY(rows.sort(sort->keys, caller));
  if (limit && rows.rows.size() > *limit) rows.rows.resize(*limit);
  merged.rows = std::move(rows.rows);
  merged.row_count = merged.rows.size();
  return merged;
}

}  // namespace kelbrant::exec
