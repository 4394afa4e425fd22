// Patterns and map literals.

#include <limits>

#include "cypher/grammar.h"

namespace kelbrant::cypher {

Parsed<ast::PathPattern> Grammar::path_pattern() {
  ast::PathPattern path;
  if (at(TokenKind::kIdent) && at(TokenKind::kEq, 1)) {
    path.name = TRY(expect_ident());
    TRY(expect(TokenKind::kEq));
  }
  std::vector<ast::PatternElement> elements;
  elements.push_back(TRY(node_pattern()));
  while (at(TokenKind::kLarrow) || at(TokenKind::kMinus)) {
    elements.push_back(TRY(rel_pattern()));
    elements.push_back(TRY(node_pattern()));
  }
  path.elements = arena_.copy(elements);
  return path;
}

Parsed<ast::NodePattern> Grammar::node_pattern() {
  TRY(expect(TokenKind::kLParen));
  ast::NodePattern node{};
  if (at(TokenKind::kIdent)) node.var = TRY(expect_ident());
  if (eat(TokenKind::kColon)) {
    node.labels = TRY(name_list(TokenKind::kPipe));
    node.label_disjunction = node.labels.size() > 1;
  }
  node.props = TRY(optional_map());
  TRY(expect(TokenKind::kRParen));
  return node;
}

Parsed<ast::RelPattern> Grammar::rel_pattern() {
  const bool left = eat(TokenKind::kLarrow);
  if (!left) TRY(expect(TokenKind::kMinus));
  TRY(expect(TokenKind::kLBracket));
  ast::RelPattern rel{};
  if (at(TokenKind::kIdent)) rel.var = TRY(expect_ident());
  if (eat(TokenKind::kColon)) rel.types = TRY(name_list(TokenKind::kPipe));
  rel.var_length = TRY(hop_bounds());
  rel.props = TRY(optional_map());
  TRY(expect(TokenKind::kRBracket));
  if (!left && eat(TokenKind::kArrow)) {
    rel.direction = ast::Direction::kOut;
  } else {
    TRY(expect(TokenKind::kMinus));
    rel.direction = left ? ast::Direction::kIn : ast::Direction::kUndirected;
  }
  return rel;
}

Parsed<std::optional<ast::HopBounds>> Grammar::hop_bounds() {
  if (!eat(TokenKind::kStar)) return std::nullopt;
  ast::HopBounds bounds;
  bounds.min = TRY(hop_bound());
  bounds.max = eat(TokenKind::kDotDot) ? TRY(hop_bound()) : bounds.min;
  return bounds;
}

Parsed<std::optional<uint32_t>> Grammar::hop_bound() {
  if (!at(TokenKind::kInt)) return std::nullopt;
  const int64_t hops = int_value(*peek());
  if (hops > std::numeric_limits<uint32_t>::max()) return error("hop count out of range");
  ++position_;
  return static_cast<uint32_t>(hops);
}

Grammar::ExprResult Grammar::optional_map() {
  if (!at(TokenKind::kLBrace)) return nullptr;
  return map_literal();
}

Grammar::ExprResult Grammar::map_literal() {
  TRY(expect(TokenKind::kLBrace));
  std::vector<ast::MapEntry> entries;
  if (!eat(TokenKind::kRBrace)) {
    do {
      const std::string_view key = TRY(expect_name());
      TRY(expect(TokenKind::kColon));
      entries.push_back({key, TRY(expression())});
    } while (eat(TokenKind::kComma));
    TRY(expect(TokenKind::kRBrace));
  }
  return make(ast::Map{arena_.copy(entries)});
}

}  // namespace kelbrant::cypher
