// Scripts that try to exhaust the parser and planner, and random ones.

#include <array>

#include <fmt/format.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "cypher/planner.h"

namespace kelbrant::cypher {
namespace {

std::string repeat(size_t times, std::string_view text) {
  std::string all;
  all.reserve(times * text.size());
  for (; times > 0; --times) all += text;
  return all;
}

// Parses the script, plans it in every way and renders the plans. Returns the message of the error,
// if there is one.
std::string outcome(std::string_view text) {
  const auto script = parse_script(text);
  if (!script) {
    const Span span = script.error().span();
    EXPECT_TRUE(span.begin <= span.end && span.end <= text.size()) << text;
    return script.error().message();
  }
  for (const auto scans : {VectorScans::kOff, VectorScans::kExact, VectorScans::kIndexed}) {
    const auto plan = plan_script(*script, scans);
    if (!plan) return plan.error().message();
    for (const LogicalPlan& statement : (*plan)->statements()) debug(*statement.root);
  }
  return std::string(kNoError);
}

TEST(HostileScripts, MeetLimitsBeforeTheyExhaustAStack) {
  struct Case {
    std::string_view before;
    std::string_view repeated;  // "%" in it, if any, is where the rest goes
    std::string_view after;
    size_t allowed;
    std::string_view error;
  };
  constexpr std::string_view kTooDeep = "expression nesting too deep";
  const Case cases[] = {
      {"MATCH (n) RETURN ", "(%)", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "[%]", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "{a: %}", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "f(%)", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "xs[%]", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "[x IN xs | %]", "1", 63, kTooDeep},
      {"MATCH (n) RETURN ", "NOT ", "1", 5000, kTooDeep},
      {"MATCH (n) RETURN ", "- ", "1", 5000, kTooDeep},
      {"MATCH (n) RETURN ", "1 ^ ", "1", 5000, kTooDeep},
      {"MATCH (n) RETURN ", "1 + ", "1", 5000, kTooDeep},
      {"MATCH (n) WHERE ", "n.x = 1 AND ", "n.y", 4998, kTooDeep},
      {"MATCH (n) RETURN n", ".a", "", 5000, kTooDeep},
      {"MATCH (n) RETURN n", "[0]", "", 5000, kTooDeep},
      {"MATCH (n) RETURN n", " IS NULL", "", 5000, kTooDeep},
      {"", "CALL () { % } IN TRANSACTIONS OF 1 ROWS", "CREATE (:A)", 64,
       "subquery nesting too deep"},
      {"", "UNWIND [1] AS x ", "", 5000, "statement too long"},
      {"MATCH (n)", "-[r]->()", "", 4998, "statement too long"},
      {"MATCH (n)", ", ()", "", 4998, "statement too long"},
      {"UNWIND [1] AS x ", "WITH x ORDER BY x WHERE x ", "", 1666, "statement too long"},
  };
  for (const Case& hostile : cases) {
    const auto script = [&](size_t times) {
      const size_t middle = hostile.repeated.find('%');
      const std::string_view end =
          middle == hostile.repeated.npos ? "" : hostile.repeated.substr(middle + 1);
      return fmt::format("{}{}{}{}", hostile.before,
                         repeat(times, hostile.repeated.substr(0, middle)), hostile.after,
                         repeat(times, end));
    };
    SCOPED_TRACE(script(1));
    // A thread has less stack than the main one may have.
    Thread("hostile", [&] {
      EXPECT_NE(outcome(script(hostile.allowed)), hostile.error);
      EXPECT_EQ(outcome(script(hostile.allowed + 1)), hostile.error);
      EXPECT_EQ(outcome(script(20'000)), hostile.error);
    }).join();
  }
}

TEST(HostileScripts, ChainedComparisonsDoNotMultiply) {
  const std::string nested = "MATCH (n) WHERE " + repeat(60, "1 = (") + "1" + repeat(60, ") = 1");
  const auto script = parse_script(nested);
  ASSERT_FALSE(script.has_value());
  EXPECT_EQ(script.error().message(), "expression too large");
}

TEST(HostileScripts, WideOnesArePlanned) {
  const size_t many = 20'000;
  for (const std::string& wide : {
           "MATCH (n {" + repeat(many, "a: 1, ") + "a: 1}) RETURN n",
           "MATCH (n)-[]->(:A" + repeat(many, "|A") + ") RETURN n",
           "MATCH (n) RETURN " + repeat(many, "count(n), ") + "1",
           "MATCH (n) RETURN [" + repeat(many, "1, ") + "1]",
           repeat(many, "CREATE (n);"),
       }) {
    EXPECT_EQ(outcome(wide), kNoError) << wide.substr(0, 40);
  }
}

TEST(HostileScripts, NonsenseGivesAnErrorAndNothingWorse) {
  constexpr std::string_view kPieces[] = {
      "MATCH ",
      "OPTIONAL ",
      "MERGE ",
      "CREATE ",
      "SET ",
      "DELETE ",
      "DETACH ",
      "WHERE ",
      "WITH ",
      "UNWIND ",
      "RETURN ",
      "DISTINCT ",
      "ORDER BY ",
      "DESC ",
      "LIMIT ",
      "CALL ",
      "YIELD ",
      " IN ",
      " IN TRANSACTIONS OF ",
      " ROWS ",
      " AS ",
      " AND ",
      " OR ",
      "NOT ",
      " XOR ",
      "NULL",
      "TRUE",
      " IS ",
      " STARTS WITH ",
      " CONTAINS ",
      "INDEX ",
      "FULLTEXT ",
      "DROP ",
      " IF ",
      " EXISTS ",
      "(",
      ")",
      "[",
      "]",
      "{",
      "}",
      "(",
      ")",
      ":",
      ",",
      ";",
      "..",
      ".",
      "|",
      "<>",
      "<=",
      "<-",
      "-",
      "->",
      "=",
      "+",
      "*",
      "/",
      "^",
      "$(",
      "$p",
      "n",
      "a",
      "r",
      "uuid",
      "name",
      "Entity",
      "n.uuid",
      "count(",
      "1",
      "2.5",
      "'x'",
      "\"\\u{",
      "`q`",
      "//",
      "/*",
      "*/",
      "\n",
      "\\",
      "\xc5\xbf",
      "\xff",
      "(n)",
      "(a:Entity)",
      "-[r]->",
      "<-[:T*1..2]-",
      "{uuid: $u}",
      "RETURN n",
      "MATCH (n) ",
      "CALL (n) {",
  };
  Random random(test_seed());
  for (int i = 0; i < 50'000; ++i) {
    std::string text = random.one_in(2) ? "MATCH (n)" : "";
    for (uint64_t pieces = random.below(12); pieces > 0; --pieces) {
      text += kPieces[random.below(std::size(kPieces))];
    }
    outcome(text);
  }
}

}  // namespace
}  // namespace kelbrant::cypher
