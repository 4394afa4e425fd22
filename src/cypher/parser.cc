#include "cypher/parser.h"

#include <algorithm>
#include <vector>

#include "cypher/grammar.h"

namespace kelbrant::cypher {
namespace {

bool any_writes(std::span<const ast::Clause> clauses);

bool writes(const ast::Clause& clause) {
  if (const auto* call = std::get_if<ast::CallProcedure>(&clause.node)) {
    return ast::stores_vector(*call);
  }
  if (const auto* call = std::get_if<ast::CallSubqueryInTransactions>(&clause.node)) {
    return any_writes(call->body);
  }
  return std::holds_alternative<ast::Merge>(clause.node) ||
         std::holds_alternative<ast::Create>(clause.node) ||
         std::holds_alternative<ast::Set>(clause.node) ||
         std::holds_alternative<ast::Delete>(clause.node);
}

bool any_writes(std::span<const ast::Clause> clauses) {
  return std::ranges::any_of(clauses, writes);
}

}  // namespace

Parsed<std::shared_ptr<const Script>> parse_script(std::string_view text) {
  const auto script = std::make_shared<Script>();
  script->text_ = script->arena_.copy(text);
  const std::vector<Token> tokens = TRY(lex(script->text_, script->arena_));
  std::vector<ast::Statement> statements;
  for (auto begin = tokens.begin(); begin != tokens.end();) {
    const auto end = std::find_if(begin, tokens.end(), [](const Token& token) {
      return token.kind == TokenKind::kSemicolon;
    });
    if (begin != end) {
      statements.push_back(TRY(Grammar({begin, end}, script->arena_).statement()));
    }
    begin = end == tokens.end() ? end : end + 1;
  }
  script->statements_ = script->arena_.copy(statements);
  return script;
}

bool is_write(const ast::Statement& statement) {
  const auto* query = std::get_if<ast::Query>(&statement);
  return query != nullptr && any_writes(query->clauses);
}

bool query_is_write(std::string_view text) {
  const auto script = parse_script(text);
  return !script || std::ranges::any_of((*script)->statements(), is_write);
}

}  // namespace kelbrant::cypher
