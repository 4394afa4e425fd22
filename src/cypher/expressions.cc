// Expressions.

#include <fmt/ranges.h>

#include "cypher/grammar.h"

namespace kelbrant::cypher {
namespace {

using Op = ast::BinOp;

// How deep expressions may nest: in parentheses, as arguments, as items.
constexpr uint32_t kMaxExpressionDepth = 64;

// How many nodes the chained comparisons of one statement may repeat.
constexpr uint64_t kMaxCopiedNodes = 100'000;

}  // namespace

Grammar::ExprResult Grammar::make(ast::Expr::Variant node) {
  const ast::Expr* expr = ast::make_expr(arena_, node);
  if (expr->height > ast::kMaxExprHeight) return error("expression nesting too deep");
  return expr;
}

Grammar::ExprResult Grammar::expression() {
  if (expression_depth_ == kMaxExpressionDepth) return error("expression nesting too deep");
  ++expression_depth_;
  auto expr = or_level();
  --expression_depth_;
  return expr;
}

Grammar::ExprResult Grammar::or_level() {
  const ast::Expr* left = TRY(xor_level());
  while (eat(TokenKind::kOr)) left = TRY(make(ast::Binary{left, Op::kOr, TRY(xor_level())}));
  return left;
}

Grammar::ExprResult Grammar::xor_level() {
  const ast::Expr* left = TRY(and_level());
  while (eat(TokenKind::kXor)) left = TRY(make(ast::Binary{left, Op::kXor, TRY(and_level())}));
  return left;
}

Grammar::ExprResult Grammar::and_level() {
  const ast::Expr* left = TRY(not_level());
  while (eat(TokenKind::kAnd)) left = TRY(make(ast::Binary{left, Op::kAnd, TRY(not_level())}));
  return left;
}

Grammar::ExprResult Grammar::not_level() {
  const size_t times = eat_all(TokenKind::kNot);
  return prefixed(ast::UnaryOp::kNot, times, TRY(comparison_chain()));
}

Grammar::ExprResult Grammar::prefixed(ast::UnaryOp op, size_t times, const ast::Expr* operand) {
  for (; times > 0; --times) operand = TRY(make(ast::Unary{op, operand}));
  return operand;
}

// a < b <= c means (a < b) AND (b <= c).
Grammar::ExprResult Grammar::comparison_chain() {
  const ast::Expr* previous = TRY(comparison_operand());
  const ast::Expr* chain = nullptr;
  while (const auto op = take_comparison_op()) {
    const ast::Expr* next = TRY(comparison_operand());
    const ast::Expr* comparison = TRY(make(ast::Binary{previous, *op, next}));
    if (chain != nullptr) {
      // The operand is shared, but whoever walks the tree meets it twice, and each level of nested
      // chains doubles that.
      copied_nodes_ += previous->size;
      if (copied_nodes_ > kMaxCopiedNodes) return error("expression too large");
      comparison = TRY(make(ast::Binary{chain, Op::kAnd, comparison}));
    }
    chain = comparison;
    previous = next;
  }
  return chain != nullptr ? chain : previous;
}

std::optional<ast::BinOp> Grammar::take_comparison_op() {
  struct Sign {
    TokenKind token;
    ast::BinOp op;
    bool with = false;  // the word WITH follows
  };
  static constexpr Sign kSigns[] = {
      {TokenKind::kEq, Op::kEq},
      {TokenKind::kNeq, Op::kNe},
      {TokenKind::kLt, Op::kLt},
      {TokenKind::kLe, Op::kLe},
      {TokenKind::kGt, Op::kGt},
      {TokenKind::kGe, Op::kGe},
      {TokenKind::kIn, Op::kIn},
      {TokenKind::kStarts, Op::kStartsWith, true},
      {TokenKind::kEnds, Op::kEndsWith, true},
      {TokenKind::kContains, Op::kContains},
  };
  for (const Sign& sign : kSigns) {
    if (!at(sign.token) || (sign.with && !at(TokenKind::kWith, 1))) continue;
    position_ += sign.with ? 2 : 1;
    return sign.op;
  }
  return {};
}

Grammar::ExprResult Grammar::comparison_operand() {
  const ast::Expr* operand = TRY(additive());
  while (eat(TokenKind::kIs)) {
    const bool negated = eat(TokenKind::kNot);
    TRY(expect(TokenKind::kNull));
    operand = TRY(make(ast::IsNull{operand, negated}));
  }
  return operand;
}

Grammar::ExprResult Grammar::additive() {
  const ast::Expr* left = TRY(multiplicative());
  for (;;) {
    if (eat(TokenKind::kPlus)) {
      left = TRY(make(ast::Binary{left, Op::kAdd, TRY(multiplicative())}));
    } else if (eat(TokenKind::kMinus)) {
      left = TRY(make(ast::Binary{left, Op::kSub, TRY(multiplicative())}));
    } else {
      return left;
    }
  }
}

Grammar::ExprResult Grammar::multiplicative() {
  const ast::Expr* left = TRY(power());
  for (;;) {
    if (eat(TokenKind::kStar)) {
      left = TRY(make(ast::Binary{left, Op::kMul, TRY(power())}));
    } else if (eat(TokenKind::kSlash)) {
      left = TRY(make(ast::Binary{left, Op::kDiv, TRY(power())}));
    } else if (eat(TokenKind::kPercent)) {
      left = TRY(make(ast::Binary{left, Op::kMod, TRY(power())}));
    } else {
      return left;
    }
  }
}

// The only operator that groups from the right.
Grammar::ExprResult Grammar::power() {
  const ast::Expr* first = TRY(negation());
  if (!at(TokenKind::kCaret)) return first;
  std::vector<const ast::Expr*> operands{first};
  while (eat(TokenKind::kCaret)) operands.push_back(TRY(negation()));
  const ast::Expr* right = operands.back();
  for (operands.pop_back(); !operands.empty(); operands.pop_back()) {
    right = TRY(make(ast::Binary{operands.back(), Op::kPow, right}));
  }
  return right;
}

Grammar::ExprResult Grammar::negation() {
  const size_t times = eat_all(TokenKind::kMinus);
  return prefixed(ast::UnaryOp::kNeg, times, TRY(postfix()));
}

Grammar::ExprResult Grammar::postfix() {
  const ast::Expr* expr = TRY(primary());
  for (;;) {
    const auto* name = ast::as<ast::Ident>(*expr);
    if (name != nullptr && eat(TokenKind::kLParen)) {
      expr = TRY(call(name->name));
    } else if (eat(TokenKind::kLBracket)) {
      expr = TRY(subscript(expr));
    } else if (eat(TokenKind::kColon)) {
      expr = TRY(make(ast::LabelCheck{expr, TRY(name_list(TokenKind::kColon))}));
    } else if (name != nullptr && at(TokenKind::kDot)) {
      expr = TRY(dotted(name->name));
    } else if (eat(TokenKind::kDot)) {
      expr = TRY(make(ast::Property{expr, TRY(expect_ident())}));
    } else {
      return expr;
    }
  }
}

// a.b.c is a property, a.b.c(…) the call of a function with that name.
Grammar::ExprResult Grammar::dotted(std::string_view first) {
  std::vector<std::string_view> names{first};
  while (at(TokenKind::kDot) && at(TokenKind::kIdent, 1)) {
    names.push_back(tokens_[position_ + 1].text);
    position_ += 2;
  }
  if (names.size() == 1) {
    TRY(expect(TokenKind::kDot));
    return error("expected identifier");
  }
  if (eat(TokenKind::kLParen)) {
    return call(arena_.copy(fmt::format("{}", fmt::join(names, "."))));
  }
  const ast::Expr* expr = TRY(make(ast::Ident{first}));
  for (const std::string_view key : std::span(names).subspan(1)) {
    expr = TRY(make(ast::Property{expr, key}));
  }
  return expr;
}

// After the "(".
Grammar::ExprResult Grammar::call(std::string_view name) {
  const bool distinct = eat(TokenKind::kDistinct);
  return make(ast::FnCall{name, TRY(list_until(TokenKind::kRParen)), distinct});
}

Parsed<ast::Exprs> Grammar::list_until(TokenKind close) {
  if (eat(close)) return ast::Exprs();
  const ast::Exprs items = TRY(comma_list(&Grammar::expression));
  TRY(expect(close));
  return items;
}

// After the "[".
Grammar::ExprResult Grammar::subscript(const ast::Expr* base) {
  const ast::Expr* from = at(TokenKind::kDotDot) ? nullptr : TRY(expression());
  if (!eat(TokenKind::kDotDot)) {
    TRY(expect(TokenKind::kRBracket));
    return make(ast::Index{base, from});
  }
  const ast::Expr* to = at(TokenKind::kRBracket) ? nullptr : TRY(expression());
  TRY(expect(TokenKind::kRBracket));
  return make(ast::Slice{base, from, to});
}

Grammar::ExprResult Grammar::primary() {
  const Token* token = peek();
  if (token == nullptr) return error("expected expression, found end of input");
  const auto literal = [&](decltype(ast::Literal::value) value) {
    ++position_;
    return make(ast::Literal{value});
  };
  switch (token->kind) {
    case TokenKind::kNull:
      return literal(std::monostate());
    case TokenKind::kTrue:
      return literal(true);
    case TokenKind::kFalse:
      return literal(false);
    case TokenKind::kInt:
      return literal(int_value(*token));
    case TokenKind::kFloat:
      return literal(float_value(*token));
    case TokenKind::kStr:
      return literal(token->text);
    case TokenKind::kStar:
      ++position_;
      return make(ast::Ident{"*"});
    case TokenKind::kIdent:
      ++position_;
      return make(ast::Ident{token->text});
    case TokenKind::kParam:
      ++position_;
      return make(ast::Param{token->text});
    case TokenKind::kLBrace:
      return map_literal();
    case TokenKind::kLBracket:
      ++position_;
      return list_or_comprehension();
    case TokenKind::kLParen: {
      ++position_;
      const ast::Expr* inner = TRY(expression());
      TRY(expect(TokenKind::kRParen));
      return inner;
    }
    default:
      return error(fmt::format("expected expression, found {}", describe(token->kind)));
  }
}

// After the "[".
Grammar::ExprResult Grammar::list_or_comprehension() {
  if (!at(TokenKind::kIdent) || !at(TokenKind::kIn, 1)) {
    return make(ast::List{TRY(list_until(TokenKind::kRBracket))});
  }
  ast::ListComprehension comprehension{};
  comprehension.var = TRY(expect_ident());
  TRY(expect(TokenKind::kIn));
  comprehension.source = TRY(expression());
  comprehension.filter = TRY(optional_after(TokenKind::kWhere));
  comprehension.map = TRY(optional_after(TokenKind::kPipe));
  TRY(expect(TokenKind::kRBracket));
  return make(comprehension);
}

}  // namespace kelbrant::cypher
