#include "cypher/parser.h"

#include <fmt/format.h>

#include "base/testing/test.h"
#include "base/testing/text_cases.h"

namespace kelbrant::cypher {
namespace {

std::string error_of(const ParseError& error) {
  return fmt::format("{}..{}: {}", error.span().begin, error.span().end, error.message());
}

std::string statement_text(const ast::Statement& statement) {
  struct {
    std::string operator()(const ast::CreateIndex& index) {
      return fmt::format("{} index {}{}: {}", index.fulltext ? "fulltext" : "range", index.name,
                         index.if_not_exists ? " if not exists" : "", index.definition);
    }
    std::string operator()(const ast::DropIndex& index) {
      return fmt::format("drop index {}", index.name);
    }
    std::string operator()(const ast::Query& query) {
      std::string text;
      for (const ast::Clause& clause : query.clauses) text += wrap_debug_text(debug(clause)) + '\n';
      return text;
    }
  } visitor;
  return std::visit(visitor, statement);
}

TEST(Parser, ReadsStatements) {
  check_text_cases("src/cypher/testdata/statements.txt", [](std::string_view text) -> std::string {
    const auto script = parse_script(text);
    if (!script) return error_of(script.error());
    std::string answer;
    for (const ast::Statement& statement : (*script)->statements()) {
      if (!answer.empty()) answer += ";\n";
      answer += statement_text(statement);
    }
    return answer.empty() ? "no statements" : answer;
  });
}

TEST(Parser, ReadsExpressions) {
  check_text_cases("src/cypher/testdata/expressions.txt", [](std::string_view text) -> std::string {
    const auto script = parse_script(text);
    if (!script) return error_of(script.error());
    const auto& query = std::get<ast::Query>((*script)->statements().front());
    std::string answer;
    for (const auto& item : std::get<ast::Return>(query.clauses.front().node).items) {
      answer += wrap_debug_text(debug(*item.expr)) + '\n';
    }
    return answer;
  });
}

TEST(Parser, KnowsWritesFromReads) {
  const std::pair<std::string_view, bool> cases[] = {
      {"", false},
      {"MATCH (n) RETURN n", false},
      {"CALL db.labels()", false},
      {"CREATE INDEX i FOR (n:A) ON (n.x)", false},
      {"MATCH (n) DROP INDEX i", false},
      {"CALL () { MATCH (n) } IN TRANSACTIONS OF 10 ROWS", false},
      {"CALL db.create.setNodeVectorProperty(n, $p, $v)", false},
      {"MATCH (n) SET n.x = 1", true},
      {"MATCH (n) DETACH DELETE n", true},
      {"MATCH (n) RETURN n; MERGE (n)", true},
      {"CALL () { CREATE (:A) } IN TRANSACTIONS OF 10 ROWS", true},
      {"CALL db.create.setNodeVectorProperty(n, 'name_embedding', $v)", true},
      {"CALL db.create.setRelationshipVectorProperty(r, 'fact_embedding', $v)", true},
      {"RETURN 'unterminated", true},
  };
  for (const auto& [text, write] : cases) EXPECT_EQ(query_is_write(text), write) << text;
}

TEST(Parser, CountsLinesAndColumnsInCharacters) {
  const std::string_view text = "ab\ncdé\nx";
  const std::pair<size_t, LineColumn> cases[] = {
      {0, {1, 1}}, {2, {1, 3}}, {3, {2, 1}}, {5, {2, 3}},  {6, {2, 4}},
      {7, {2, 4}}, {8, {3, 1}}, {9, {3, 2}}, {99, {3, 2}},
  };
  for (const auto& [offset, place] : cases) EXPECT_EQ(line_column(text, offset), place) << offset;
  EXPECT_EQ(line_column("", 5), LineColumn());
}

TEST(Parser, PointsAtBytesThatAreNoText) {
  const auto script = parse_script("RETURN 'é\xff'");
  ASSERT_FALSE(script.has_value());
  EXPECT_EQ(error_of(script.error()), "10..11: unrecognized token");
}

}  // namespace
}  // namespace kelbrant::cypher
