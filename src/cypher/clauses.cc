// Statements and clauses.

#include <fmt/format.h>

#include "cypher/grammar.h"

namespace kelbrant::cypher {
namespace {

// Parts of one statement that may each add a level to its plan: clauses, the WHERE and the ORDER BY
// or LIMIT of a projection, MATCH patterns and hops.
constexpr size_t kMaxParts = 5000;

constexpr uint32_t kMaxSubqueryDepth = 64;

}  // namespace

Parsed<ast::Statement> Grammar::statement() {
  const bool index = at(TokenKind::kIndex, 1) || at(TokenKind::kFulltext, 1);
  ast::Statement statement;
  if (at(TokenKind::kCreate) && index) {
    statement = TRY(create_index());
  } else if (at(TokenKind::kDrop)) {
    statement = TRY(drop_index());
  } else {
    statement = ast::Query{TRY(clause_sequence())};
  }
  if (peek() != nullptr) return error("unexpected trailing tokens after statement");
  return statement;
}

Parsed<ast::CreateIndex> Grammar::create_index() {
  ast::CreateIndex index{};
  TRY(expect(TokenKind::kCreate));
  index.fulltext = eat(TokenKind::kFulltext);
  TRY(expect(TokenKind::kIndex));
  index.name = TRY(expect_ident());
  if (eat(TokenKind::kIf)) {
    TRY(expect(TokenKind::kNot));
    TRY(expect(TokenKind::kExists));
    index.if_not_exists = true;
  }
  std::string definition;
  for (; peek() != nullptr; ++position_) {
    if (!definition.empty()) definition += ' ';
    definition += token_text(*peek());
  }
  index.definition = arena_.copy(definition);
  return index;
}

Parsed<ast::DropIndex> Grammar::drop_index() {
  TRY(expect(TokenKind::kDrop));
  TRY(expect(TokenKind::kIndex));
  const std::string_view name = TRY(expect_ident());
  if (eat(TokenKind::kIf)) TRY(expect(TokenKind::kExists));
  return ast::DropIndex{name};
}

Parsed<std::span<const ast::Clause>> Grammar::clause_sequence() {
  std::vector<ast::Clause> clauses;
  while (const auto next = TRY(clause())) {
    clauses.push_back(*next);
    TRY(count_parts(1));
  }
  return arena_.copy(clauses);
}

Parsed<> Grammar::count_parts(size_t parts) {
  parts_ += parts;
  if (parts_ > kMaxParts) return error("statement too long");
  return {};
}

// Nothing when no clause begins here.
Parsed<std::optional<ast::Clause>> Grammar::clause() {
  if (peek() == nullptr) return std::nullopt;
  switch (peek()->kind) {
    case TokenKind::kMatch:
    case TokenKind::kOptional:
      return ast::Clause{TRY(match())};
    case TokenKind::kMerge:
      ++position_;
      return ast::Clause{ast::Merge{TRY(path_pattern())}};
    case TokenKind::kCreate:
      ++position_;
      return ast::Clause{ast::Create{TRY(comma_list(&Grammar::path_pattern))}};
    case TokenKind::kSet:
      ++position_;
      return ast::Clause{ast::Set{TRY(comma_list(&Grammar::set_item))}};
    case TokenKind::kDelete:
    case TokenKind::kDetach: {
      const bool detach = eat(TokenKind::kDetach);
      TRY(expect(TokenKind::kDelete));
      return ast::Clause{ast::Delete{detach, TRY(comma_list(&Grammar::expression))}};
    }
    case TokenKind::kWith:
      return ast::Clause{TRY(with())};
    case TokenKind::kUnwind:
      return ast::Clause{TRY(unwind())};
    case TokenKind::kReturn:
      return ast::Clause{TRY(return_clause())};
    case TokenKind::kCall:
      ++position_;
      if (at(TokenKind::kLParen)) return ast::Clause{TRY(call_subquery())};
      return ast::Clause{TRY(call_procedure())};
    case TokenKind::kDrop:
      return ast::Clause{TRY(drop_index())};
    default:
      return std::nullopt;
  }
}

Parsed<ast::Match> Grammar::match() {
  ast::Match match{};
  match.optional = eat(TokenKind::kOptional);
  TRY(expect(TokenKind::kMatch));
  match.patterns = TRY(comma_list(&Grammar::match_pattern));
  match.where = TRY(optional_after(TokenKind::kWhere));
  return match;
}

Parsed<ast::PathPattern> Grammar::match_pattern() {
  const ast::PathPattern pattern = TRY(path_pattern());
  const size_t hops = pattern.elements.size() / 2;
  TRY(count_parts(1 + hops));
  return pattern;
}

Parsed<ast::With> Grammar::with() {
  TRY(expect(TokenKind::kWith));
  ast::With with{};
  with.distinct = eat(TokenKind::kDistinct);
  with.items = TRY(comma_list(&Grammar::projection_item));
  with.order_by = TRY(optional_order_by());
  with.limit = TRY(optional_after(TokenKind::kLimit));
  with.where = TRY(optional_after(TokenKind::kWhere));
  TRY(count_parts((with.where != nullptr) + (with.limit != nullptr || !with.order_by.empty())));
  return with;
}

Parsed<ast::Return> Grammar::return_clause() {
  TRY(expect(TokenKind::kReturn));
  ast::Return result{};
  result.distinct = eat(TokenKind::kDistinct);
  result.items = TRY(comma_list(&Grammar::projection_item));
  result.order_by = TRY(optional_order_by());
  result.limit = TRY(optional_after(TokenKind::kLimit));
  TRY(count_parts(result.limit != nullptr || !result.order_by.empty()));
  return result;
}

Parsed<ast::Unwind> Grammar::unwind() {
  TRY(expect(TokenKind::kUnwind));
  const ast::Expr* expr = TRY(expression());
  TRY(expect(TokenKind::kAs));
  return ast::Unwind{expr, TRY(expect_ident())};
}

// CALL (a, b) { … } IN TRANSACTIONS OF 100 ROWS, after the CALL.
Parsed<ast::CallSubqueryInTransactions> Grammar::call_subquery() {
  ast::CallSubqueryInTransactions call{};
  TRY(expect(TokenKind::kLParen));
  if (!at(TokenKind::kRParen)) call.scope_vars = TRY(name_list(TokenKind::kComma));
  TRY(expect(TokenKind::kRParen));
  TRY(expect(TokenKind::kLBrace));
  if (subquery_depth_ == kMaxSubqueryDepth) return error("subquery nesting too deep");
  ++subquery_depth_;
  call.body = TRY(clause_sequence());
  --subquery_depth_;
  for (const TokenKind kind :
       {TokenKind::kRBrace, TokenKind::kIn, TokenKind::kTransactions, TokenKind::kOf}) {
    TRY(expect(kind));
  }
  call.batch_size = TRY(expression());
  TRY(expect(TokenKind::kRows));
  return call;
}

// CALL a.b.c(x) YIELD y AS z, after the CALL.
Parsed<ast::CallProcedure> Grammar::call_procedure() {
  ast::CallProcedure call{};
  std::string name(TRY(expect_name()));
  while (eat(TokenKind::kDot)) {
    name += '.';
    name += TRY(expect_name());
  }
  call.name = arena_.copy(name);
  TRY(expect(TokenKind::kLParen));
  call.args = TRY(list_until(TokenKind::kRParen));
  if (eat(TokenKind::kYield)) call.yields = TRY(comma_list(&Grammar::yield_item));
  return call;
}

Parsed<ast::YieldItem> Grammar::yield_item() {
  const std::string_view field = TRY(expect_name());
  ast::OptionalName alias;
  if (eat(TokenKind::kAs)) alias = TRY(expect_name());
  return ast::YieldItem{field, alias};
}

Parsed<ast::ProjectionItem> Grammar::projection_item() {
  const ast::Expr* expr = TRY(expression());
  ast::OptionalName alias;
  if (eat(TokenKind::kAs)) alias = TRY(expect_ident());
  return ast::ProjectionItem{expr, alias};
}

Parsed<std::span<const ast::SortKey>> Grammar::optional_order_by() {
  if (!eat(TokenKind::kOrder)) return std::span<const ast::SortKey>();
  TRY(expect(TokenKind::kBy));
  return comma_list(&Grammar::sort_key);
}

Parsed<ast::SortKey> Grammar::sort_key() {
  const ast::Expr* expr = TRY(expression());
  const bool descending = eat(TokenKind::kDesc);
  if (!descending) eat(TokenKind::kAsc);
  return ast::SortKey{expr, descending};
}

Grammar::ExprResult Grammar::optional_after(TokenKind kind) {
  if (!eat(kind)) return nullptr;
  return expression();
}

Parsed<ast::SetItem> Grammar::set_item() {
  const std::string_view target = TRY(expect_ident());
  if (eat(TokenKind::kColon)) {
    if (!eat(TokenKind::kDollarLParen)) {
      return ast::AddLabels{target, TRY(name_list(TokenKind::kColon))};
    }
    const ast::Expr* label = TRY(expression());
    TRY(expect(TokenKind::kRParen));
    return ast::AddDynamicLabels{target, label};
  }
  if (eat(TokenKind::kDot)) {
    const std::string_view key = TRY(expect_name());
    TRY(expect(TokenKind::kEq));
    const ast::Expr* variable = TRY(make(ast::Ident{target}));
    const ast::Expr* property = TRY(make(ast::Property{variable, key}));
    return ast::AssignProp{property, TRY(expression())};
  }
  if (eat(TokenKind::kEq)) return ast::AssignProps{target, TRY(expression())};
  return error("expected '=', '.', or ':' after SET target");
}

}  // namespace kelbrant::cypher
