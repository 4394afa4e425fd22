// The grammar of one statement, as a parser by recursive descent. It decides every step by the
// token at hand and the one after it, never goes back, and stops at the first error.
//
// No script can exhaust the stack: what may nest is counted and limited, and loops read the rest.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cypher/arena.h"
#include "cypher/ast.h"
#include "cypher/lexer.h"
#include "cypher/position.h"

namespace kelbrant::cypher {

class Grammar {
 public:
  // The tokens of one statement, at least one, without the ";".
  Grammar(std::span<const Token> tokens, Arena& arena) : tokens_(tokens), arena_(arena) {}

  // Reads all the tokens.
  Parsed<ast::Statement> statement();

 private:
  using ExprResult = Parsed<const ast::Expr*>;

  // Token primitives. `current_span` is where errors point: at the token at hand or, behind the
  // last one, at the empty place there.
  const Token* peek(size_t ahead = 0) const;
  bool at(TokenKind kind, size_t ahead = 0) const;
  bool eat(TokenKind kind);
  size_t eat_all(TokenKind kind);
  Span current_span() const;
  std::unexpected<ParseError> error(std::string message) const;
  Parsed<> expect(TokenKind kind);
  Parsed<std::string_view> expect_ident();
  // Also takes a keyword, as its lower-case word.
  Parsed<std::string_view> expect_name();

  // One or more items with a comma between them.
  template <typename T>
  Parsed<std::span<const T>> comma_list(Parsed<T> (Grammar::*item)());
  // Names, each after the separator but the first.
  Parsed<ast::Names> name_list(TokenKind separator);

  // Statements and clauses, in clauses.cc.
  Parsed<ast::CreateIndex> create_index();
  Parsed<ast::DropIndex> drop_index();
  Parsed<std::span<const ast::Clause>> clause_sequence();
  Parsed<std::optional<ast::Clause>> clause();
  Parsed<ast::Match> match();
  Parsed<ast::PathPattern> match_pattern();
  Parsed<ast::With> with();
  Parsed<ast::Unwind> unwind();
  Parsed<ast::Return> return_clause();
  Parsed<ast::CallSubqueryInTransactions> call_subquery();
  Parsed<ast::CallProcedure> call_procedure();
  Parsed<ast::ProjectionItem> projection_item();
  Parsed<ast::YieldItem> yield_item();
  Parsed<std::span<const ast::SortKey>> optional_order_by();
  Parsed<ast::SortKey> sort_key();
  Parsed<ast::SetItem> set_item();
  // The expression behind the token, or null without the token.
  ExprResult optional_after(TokenKind kind);
  Parsed<> count_parts(size_t parts);

  // Patterns, in patterns.cc.
  Parsed<ast::PathPattern> path_pattern();
  Parsed<ast::NodePattern> node_pattern();
  Parsed<ast::RelPattern> rel_pattern();
  Parsed<std::optional<ast::HopBounds>> hop_bounds();
  Parsed<std::optional<uint32_t>> hop_bound();
  ExprResult optional_map();
  ExprResult map_literal();

  // Expressions, from the loosest operators to the tightest, in expressions.cc.
  ExprResult expression();
  ExprResult or_level();
  ExprResult xor_level();
  ExprResult and_level();
  ExprResult not_level();
  ExprResult comparison_chain();
  ExprResult comparison_operand();
  ExprResult additive();
  ExprResult multiplicative();
  ExprResult power();
  ExprResult negation();
  ExprResult postfix();
  ExprResult primary();
  ExprResult list_or_comprehension();
  ExprResult subscript(const ast::Expr* base);
  ExprResult dotted(std::string_view first);
  ExprResult call(std::string_view name);
  Parsed<ast::Exprs> list_until(TokenKind close);
  std::optional<ast::BinOp> take_comparison_op();

  // The expression with its height and size; fails when operators nest too deep.
  ExprResult make(ast::Expr::Variant node);
  ExprResult prefixed(ast::UnaryOp op, size_t times, const ast::Expr* operand);

  std::span<const Token> tokens_;
  Arena& arena_;
  size_t position_ = 0;
  uint32_t expression_depth_ = 0;
  uint32_t subquery_depth_ = 0;
  size_t parts_ = 0;
  uint64_t copied_nodes_ = 0;
};

template <typename T>
Parsed<std::span<const T>> Grammar::comma_list(Parsed<T> (Grammar::*item)()) {
  std::vector<T> items;
  do {
    items.push_back(TRY((this->*item)()));
  } while (eat(TokenKind::kComma));
  return arena_.copy(items);
}

}  // namespace kelbrant::cypher
