#include "cypher/grammar.h"

#include <fmt/format.h>

namespace kelbrant::cypher {

const Token* Grammar::peek(size_t ahead) const {
  return position_ + ahead < tokens_.size() ? &tokens_[position_ + ahead] : nullptr;
}

bool Grammar::at(TokenKind kind, size_t ahead) const {
  const Token* token = peek(ahead);
  return token != nullptr && token->kind == kind;
}

bool Grammar::eat(TokenKind kind) {
  const bool found = at(kind);
  position_ += found;
  return found;
}

size_t Grammar::eat_all(TokenKind kind) {
  size_t count = 0;
  while (eat(kind)) ++count;
  return count;
}

Span Grammar::current_span() const {
  if (const Token* token = peek()) return token->span;
  const size_t end = tokens_.back().span.end;
  return {end, end};
}

std::unexpected<ParseError> Grammar::error(std::string message) const {
  return fail(ParseError(std::move(message), current_span()));
}

Parsed<> Grammar::expect(TokenKind kind) {
  if (!eat(kind)) return error(fmt::format("expected {}", describe(kind)));
  return {};
}

Parsed<std::string_view> Grammar::expect_ident() {
  if (!at(TokenKind::kIdent)) return error("expected identifier");
  return tokens_[position_++].text;
}

Parsed<std::string_view> Grammar::expect_name() {
  if (const Token* token = peek()) {
    if (const auto word = keyword(token->kind)) {
      ++position_;
      return *word;
    }
  }
  return expect_ident();
}

Parsed<ast::Names> Grammar::name_list(TokenKind separator) {
  std::vector<std::string_view> names;
  do {
    names.push_back(TRY(expect_ident()));
  } while (eat(separator));
  return arena_.copy(names);
}

}  // namespace kelbrant::cypher
