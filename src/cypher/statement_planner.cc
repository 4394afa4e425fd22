#include "cypher/statement_planner.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>

namespace kelbrant::cypher {
namespace {

constexpr std::string_view kAggregates[] = {"count", "collect", "sum", "avg", "min", "max"};

// Longer chains of AND or OR become balanced trees, so that a pattern with a million properties
// does not exhaust the stack of whoever evaluates it.
constexpr size_t kLongestChain = 64;

Error no_preceding_clause(std::string_view keyword) {
  return {Error::kInvalidArgument,
          fmt::format("{} has no preceding clause to read rows from", keyword)};
}

bool contains_aggregate(const Expr& expr) {
  std::vector<const Expr*> waiting{&expr};
  while (!waiting.empty()) {
    const Expr& next = *waiting.back();
    waiting.pop_back();
    const auto* call = ast::as<ast::FnCall>(next);
    if (call != nullptr && std::ranges::find(kAggregates, call->name) != std::end(kAggregates)) {
      return true;
    }
    ast::for_each_child(next, [&](const Expr& child) { waiting.push_back(&child); });
  }
  return false;
}

// The name of a column without an alias.
std::string column_name(const Expr& expr) {
  std::vector<std::string_view> keys;
  const Expr* base = &expr;
  while (const auto* property = ast::as<ast::Property>(*base)) {
    keys.push_back(property->key);
    base = property->object;
  }
  std::string name = "expr";
  if (const auto* ident = ast::as<ast::Ident>(*base)) name = ident->name;
  if (const auto* param = ast::as<ast::Param>(*base)) name = fmt::format("${}", param->name);
  if (const auto* call = ast::as<ast::FnCall>(*base)) name = call->name;
  for (; !keys.empty(); keys.pop_back()) {
    name += '.';
    name += keys.back();
  }
  return name;
}

// Gives every column of a projection a name of its own.
class ColumnNames {
 public:
  ColumnNames(std::span<const ast::ProjectionItem> items, Arena& arena) : arena_(arena) {
    taken_.reserve(items.size());
    for (const ast::ProjectionItem& item : items) {
      if (item.alias) taken_.insert(*item.alias);
    }
  }

  // An alias stands for the first column that is given it.
  std::string_view take_alias(std::string_view alias) {
    return given_.insert(alias).second ? alias : take(std::string(alias));
  }

  // `natural`, or the first free of natural_2, natural_3, …
  std::string_view take(const std::string& natural) {
    std::string_view name = arena_.copy(natural);
    if (taken_.insert(name).second) return name;
    uint64_t& next = next_.try_emplace(name, 2).first->second;
    while (true) {
      const std::string_view numbered = arena_.copy(fmt::format("{}_{}", natural, next++));
      if (taken_.insert(numbered).second) return numbered;
    }
  }

  // The names of all columns, once each has taken its own.
  std::unordered_set<std::string_view> all() && { return std::move(taken_); }

 private:
  Arena& arena_;
  std::unordered_set<std::string_view> taken_;  // all aliases among them
  std::unordered_set<std::string_view> given_;
  std::unordered_map<std::string_view, uint64_t> next_;
};

bool may_stand_in_chunked_body(const ast::Clause& clause) {
  struct {
    bool operator()(const ast::Match& match) { return !match.optional; }
    bool operator()(const ast::Merge&) { return true; }
    bool operator()(const ast::Create&) { return true; }
    bool operator()(const ast::Set&) { return true; }
    bool operator()(const ast::Delete&) { return true; }
    bool operator()(const ast::With&) { return false; }
    bool operator()(const ast::Unwind&) { return false; }
    bool operator()(const ast::Return&) { return false; }
    bool operator()(const ast::CallProcedure&) { return true; }
    bool operator()(const ast::CallSubqueryInTransactions&) { return false; }
    bool operator()(const ast::DropIndex&) { return true; }
  } visitor;
  return std::visit(visitor, clause.node);
}

}  // namespace

bool reads_only(const Expr& expr, FunctionRef<bool(std::string_view)> known) {
  // The variables of the list comprehensions around an expression.
  struct Local {
    std::string_view name;
    const Local* outer;
  };
  std::deque<Local> locals;
  std::vector<std::pair<const Expr*, const Local*>> waiting{{&expr, nullptr}};
  while (!waiting.empty()) {
    const auto [next, scope] = waiting.back();
    waiting.pop_back();
    if (const auto* ident = ast::as<ast::Ident>(*next)) {
      const Local* local = scope;
      while (local != nullptr && local->name != ident->name) local = local->outer;
      if (local == nullptr && !known(ident->name)) return false;
    } else if (const auto* list = ast::as<ast::ListComprehension>(*next)) {
      const Local* inner = &locals.emplace_back(list->var, scope);
      waiting.emplace_back(list->source, scope);
      if (list->filter != nullptr) waiting.emplace_back(list->filter, inner);
      if (list->map != nullptr) waiting.emplace_back(list->map, inner);
    } else {
      ast::for_each_child(*next, [&](const Expr& child) { waiting.emplace_back(&child, scope); });
    }
  }
  return true;
}

Result<const PlanNode*> StatementPlanner::plan(std::span<const ast::Clause> clauses) {
  const PlanNode* plan = nullptr;
  for (const ast::Clause& clause : clauses) plan = TRY(add(plan, clause));
  return plan;
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Clause& clause) {
  return std::visit([&](const auto& kind) { return add(before, kind); }, clause.node);
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Match& clause) {
  if (clause.optional) {
    const PlanNode* pattern = TRY(match(clause));
    if (before == nullptr) return fail(no_preceding_clause("OPTIONAL MATCH"));
    return make(plan::Optional{before, pattern, arena_.copy(binds_)});
  }
  // What a procedure yielded can be narrowed down by a MATCH that names it alone.
  const ast::PathPattern& path = clause.patterns.front();
  if (clause.patterns.size() == 1 && path.elements.size() == 1 && !path.name && before != nullptr) {
    const auto& node = std::get<ast::NodePattern>(path.elements.front());
    if (node.var && yields_.contains(*node.var)) {
      Conjuncts conjuncts = split_and(clause.where);
      constrain(*node.var, node, conjuncts);
      return filtered(before, conjuncts);
    }
  }
  return chain(before, TRY(match(clause)));
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Merge& clause) {
  const auto& elements = clause.pattern.elements;
  if (elements.size() != 1 && elements.size() != 3) {
    return fail(Error(Error::kInvalidArgument,
                      fmt::format("unsupported MERGE pattern shape: expected a single node or a "
                                  "single edge (node-rel-node), got {} pattern elements",
                                  elements.size())));
  }
  assign_all(clause.pattern);
  const auto& first = std::get<ast::NodePattern>(elements[0]);
  if (elements.size() == 1) return chain(before, plan::MergeNode{first});
  return chain(before, plan::MergeEdge{first, std::get<ast::RelPattern>(elements[1]),
                                       std::get<ast::NodePattern>(elements[2])});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Create& clause) {
  for (const ast::PathPattern& pattern : clause.patterns) assign_all(pattern);
  return chain(before, plan::CreateOps{clause.patterns});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Set& clause) {
  return chain(before, plan::SetOps{clause.items});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Delete& clause) {
  return chain(before, plan::DeleteOps{clause.detach, clause.exprs});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::With& clause) {
  if (before == nullptr) return fail(no_preceding_clause("WITH"));
  return project(before, clause);
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Return& clause) {
  if (before == nullptr) return fail(no_preceding_clause("RETURN"));
  return project(before, {.items = clause.items,
                          .distinct = clause.distinct,
                          .where = nullptr,
                          .order_by = clause.order_by,
                          .limit = clause.limit});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before, const ast::Unwind& clause) {
  assign(clause.alias);
  return make(plan::Unwind{before, clause.expr, clause.alias});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before,
                                              const ast::CallProcedure& clause) {
  if (ast::stores_vector(clause)) {
    const auto& property = ast::as<ast::Literal>(*clause.args[1])->value;
    return chain(before, plan::SetVectorOp{ast::as<ast::Ident>(*clause.args[0])->name,
                                           std::get<std::string_view>(property), clause.args[2]});
  }
  for (const ast::YieldItem& item : clause.yields) {
    const std::string_view name = item.alias.value_or(item.field);
    assign(name);
    yields_.insert(name);
  }
  return chain(before, plan::ProcedureCall{clause.name, clause.args, clause.yields});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before,
                                              const ast::CallSubqueryInTransactions& clause) {
  for (const ast::Clause& inner : clause.body) {
    if (!may_stand_in_chunked_body(inner)) {
      return fail(Error(Error::kInvalidArgument,
                        fmt::format("clause not supported inside a chunked (CALL ... IN "
                                    "TRANSACTIONS) subquery body: {}",
                                    debug(inner))));
    }
  }
  const PlanNode* body = TRY(plan(clause.body));
  return chain(before, plan::ChunkedSubquery{clause.scope_vars, body, clause.batch_size});
}

Result<const PlanNode*> StatementPlanner::add(const PlanNode* before,
                                              const ast::DropIndex& clause) {
  return chain(before, plan::NoOp{arena_.copy(fmt::format("DROP INDEX {}", clause.name))});
}

const PlanNode* StatementPlanner::chain(const PlanNode* before, const PlanNode* next) {
  return before == nullptr ? next : make(plan::Chain{before, next});
}

const PlanNode* StatementPlanner::project(const PlanNode* input, const ast::With& clause) {
  ColumnNames names(clause.items, arena_);
  std::vector<plan::ProjectItem> items;
  std::vector<plan::AggregateItem> aggregates;
  std::unordered_set<std::string_view> yields;
  for (const ast::ProjectionItem& item : clause.items) {
    const auto* call = ast::as<ast::FnCall>(*item.expr);
    const bool aggregate = contains_aggregate(*item.expr);
    const std::string natural = aggregate && call == nullptr ? "expr" : column_name(*item.expr);
    const std::string_view name = item.alias ? names.take_alias(*item.alias) : names.take(natural);
    if (aggregate) {
      aggregates.push_back({name, item.expr, call != nullptr && call->distinct});
    } else {
      items.push_back({item.expr, name, item.alias || name != natural});
    }
    const auto* ident = ast::as<ast::Ident>(*item.expr);
    if (ident != nullptr && yields_.contains(ident->name)) yields.insert(name);
  }
  scope_ = std::move(names).all();
  yields_ = std::move(yields);

  const PlanNode* plan =
      aggregates.empty()
          ? make(plan::Project{input, arena_.copy(items), clause.distinct})
          : make(plan::Aggregate{input, arena_.copy(items), arena_.copy(aggregates)});
  if (!clause.order_by.empty()) {
    const auto keys =
        aggregates.empty() ? clause.order_by : keys_of_columns(clause.order_by, items, aggregates);
    plan = make(with_vector_scan(plan::Sort{plan, keys, clause.limit}));
  } else if (clause.limit != nullptr) {
    plan = make(plan::Limit{plan, clause.limit});
  }
  return clause.where != nullptr ? make(plan::Filter{plan, clause.where}) : plan;
}

// An aggregation leaves nothing but its columns, so ORDER BY count(*) has to mean the column
// count(*). A name means the column that is called so, though it may stand for something else in
// the expression of another one.
std::span<const ast::SortKey> StatementPlanner::keys_of_columns(
    std::span<const ast::SortKey> keys, std::span<const plan::ProjectItem> group,
    std::span<const plan::AggregateItem> aggregates) {
  std::unordered_map<std::string, std::string_view> columns;
  for (const plan::ProjectItem& item : group) columns.emplace(debug(*item.expr), item.name);
  for (const plan::AggregateItem& item : aggregates) columns.emplace(debug(*item.expr), item.name);
  std::vector<ast::SortKey> found;
  for (const ast::SortKey& key : keys) {
    const auto* name = ast::as<ast::Ident>(*key.expr);
    const bool is_named = name && scope_.contains(name->name);
    const auto column = is_named ? columns.end() : columns.find(debug(*key.expr));
    found.push_back(
        {column == columns.end() ? key.expr : make(ast::Ident{column->second}), key.descending});
  }
  return arena_.copy(found);
}

const Expr* StatementPlanner::joined(ast::BinOp op, std::span<const Expr* const> operands) {
  if (operands.size() > kLongestChain) {
    const size_t half = operands.size() / 2;
    return make(
        ast::Binary{joined(op, operands.first(half)), op, joined(op, operands.subspan(half))});
  }
  const Expr* left = operands.front();
  for (const Expr* right : operands.subspan(1)) left = make(ast::Binary{left, op, right});
  return left;
}

bool StatementPlanner::bind(std::string_view name) {
  const bool is_new = scope_.insert(name).second;
  if (is_new) binds_.push_back(name);
  return is_new;
}

void StatementPlanner::assign(std::string_view name) {
  scope_.insert(name);
  yields_.erase(name);
}

void StatementPlanner::assign_all(const ast::PathPattern& pattern) {
  for (const ast::PatternElement& element : pattern.elements) {
    std::visit(
        [&](const auto& part) {
          if (part.var) assign(*part.var);
        },
        element);
  }
}

std::string_view StatementPlanner::anonymous() {
  std::string name;
  do {
    name = fmt::format("__anon{}", anonymous_++);
  } while (scope_.contains(name));
  return arena_.copy(name);
}

std::string_view StatementPlanner::hidden() { return arena_.copy(fmt::format("`{}", hidden_++)); }

}  // namespace kelbrant::cypher
