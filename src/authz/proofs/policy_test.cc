#include "authz/proofs/policy.h"

#include <nlohmann/json.hpp>

#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

Cbor from_json(const nlohmann::json& json) {
  if (json.is_null()) return {};
  if (json.is_boolean()) return json.get<bool>();
  if (json.is_number_integer()) return Cbor::Integer{json.get<int64_t>()};
  if (json.is_number()) return json.get<double>();
  if (json.is_string()) return json.get<std::string>();
  if (json.is_array()) {
    Cbor::List list;
    for (const auto& item : json) list.push_back(from_json(item));
    return list;
  }
  std::vector<Cbor::Entry> entries;
  for (const auto& [key, value] : json.items()) entries.emplace_back(key, from_json(value));
  return Cbor::Map(std::move(entries));
}

Cbor parsed(std::string_view text) { return from_json(nlohmann::json::parse(text)); }

std::string outcome(std::string_view statement, const Cbor& arguments) {
  const Cbor cbor = parsed(statement);
  const auto read = Statement::from_cbor(cbor);
  if (!read) return read.error().message();
  EXPECT_EQ(read->to_cbor(), cbor);
  const std::string text = error_text(check_policy({*read}, arguments));
  return text.starts_with("predicate failed: ") ? "no" : text == kNoError ? "yes" : text;
}

TEST(Policy, JudgesArguments) {
  const Cbor arguments = parsed(R"({
    "name": "a*bc-abc", "n": 5, "half": 2.5, "none": null, "list": [3, 4, 5], "empty": [],
    "map": {"x": 1, "y z": 2}, "people": [{"age": 20}, {"age": 40}]})");
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"(["==", ".n", 5])", "yes"},
      {R"(["==", ".n", 5.0])", "no"},
      {R"(["!=", ".n", 5])", "no"},
      {R"(["==", ".", 5])", "no"},
      {R"(["==", ".list", [3, 4, 5]])", "yes"},
      {R"([">", ".n", 4])", "yes"},
      {R"([">", ".n", 5])", "no"},
      {R"([">=", ".n", 5.0])", "yes"},
      {R"(["<", ".half", 3])", "cannot convert non-whole float to int"},
      {R"(["<", ".half", 3.0])", "yes"},
      {R"(["<=", ".n", -1])", "no"},
      {R"(["<", ".name", 3])", "no"},
      {R"(["like", ".name", "a*"])", "yes"},
      {R"(["like", ".name", "*abc"])", "yes"},
      {R"(["like", ".name", "*a*b*c"])", "yes"},
      {R"(["like", ".name", "a*bc-ab"])", "no"},
      {R"(["like", ".name", "a\\*bc-abc"])", "yes"},
      {R"(["like", ".name", "a\\*"])", "no"},
      {R"(["like", ".n", "*"])", "no"},
      {R"(["and", []])", "yes"},
      {R"(["or", []])", "yes"},
      {R"(["and", [["==", ".n", 5], ["==", ".n", 6]]])", "no"},
      {R"(["or", [["==", ".n", 6], ["==", ".n", 5]]])", "yes"},
      {R"(["not", ["==", ".n", 6]])", "yes"},
      {R"(["all", ".people", [">", ".age", 18]])", "yes"},
      {R"(["all", ".people", [">", ".age", 20]])", "no"},
      {R"(["any", ".people", [">", ".age", 20]])", "yes"},
      {R"(["any", ".map", ["==", ".", 2]])", "yes"},
      {R"(["all", ".empty", ["==", ".", 2]])", "yes"},
      {R"(["any", ".empty", ["==", ".", 2]])", "no"},
      {R"(["all", ".n", ["==", ".", 5]])", "no"},
      // Selectors.
      {R"(["==", ".map.x", 1])", "yes"},
      {R"(["==", ".map[\"y z\"]", 2])", "yes"},
      {R"(["==", ".map.[\"x\"]", 1])", "yes"},
      {R"(["==", ".map[]", [1, 2]])", "yes"},
      {R"(["==", ".list[0]", 3])", "yes"},
      {R"(["==", ".list[-1]", 5])", "yes"},
      {R"(["==", ".list[1:]", [4, 5]])", "yes"},
      {R"(["==", ".list[:-1]", [3, 4]])", "yes"},
      {R"(["==", ".list[2:1]", []])", "yes"},
      {R"(["==", ".people[1].age", 40])", "yes"},
      {R"(["==", ".gone?", null])", "yes"},
      {R"(["==", ".list[9]?", null])", "yes"},
      {R"(["==", ".gone", null])",
       "Selector .gone encountered runtime error: there is no such value"},
      {R"(["not", ["==", ".n.x", 1]])",
       "Selector .n.x encountered runtime error: there is no such value"},
      {R"(["==", "", 1])", "invalid selector \"\""},
      {R"(["==", "n", 1])", "invalid selector \"n\""},
      {R"(["==", "..n", 1])", "invalid selector \"..n\""},
      {R"(["==", ".n[1", 1])", "invalid selector \".n[1\""},
      {R"(["==", ".n[:]", 1])", "invalid selector \".n[:]\""},
      {R"(["==", ".n[99999999999999999999]", 1])", "invalid selector \".n[99999999999999999999]\""},
      // Statements.
      {R"(["=", ".n", 1])", "unknown operator \"=\""},
      {R"(["==", ".n"])", "wrong operands of \"==\""},
      {R"([">", ".n", "1"])", "wrong operands of \">\""},
      {R"(["like", ".n", 1])", "wrong operands of \"like\""},
      {R"(["not", [], []])", "wrong operands of \"not\""},
      {R"([])", "a statement is not a list that begins with an operator"},
  };
  for (const auto& [statement, expected] : cases) {
    EXPECT_EQ(outcome(statement, arguments), expected) << statement;
  }
}

// Without the limit on its work, each of these policies would be evaluated for minutes.
TEST(Policy, DoesNotWorkForever) {
  constexpr std::string_view kTooLong = "the policy takes too long to check";
  const Cbor items = Cbor::List(8000, Cbor(Cbor::Integer{1}));
  std::string slices = ".";
  for (int i = 0; i < 10'000; ++i) slices += "[0:]";
  EXPECT_EQ(outcome(R"(["==", ")" + slices + R"(", 1])", items), kTooLong);

  const std::string stars = std::string(30'000, 'a') + "*b";
  EXPECT_EQ(
      outcome(R"(["any", ".", ["like", ".", ")" + stars + R"("]])", Cbor::List(4000, Cbor("aaa"))),
      kTooLong);
  std::string pieces;
  for (int i = 0; i < 8000; ++i) pieces += "*aab";
  EXPECT_EQ(outcome(R"(["like", ".", ")" + pieces + R"("])", std::string(12'000, 'a')), "no");
}

}  // namespace
}  // namespace kelbrant::authz
