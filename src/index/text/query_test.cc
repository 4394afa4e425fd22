#include "index/text/query.h"

#include <fmt/core.h>

#include "base/testing/test.h"

namespace kelbrant::index {
namespace {

// "cat", "| cat", "& 2:cat+dog"
std::string shown(std::string_view text) {
  const auto query = Query::parse(text, {});
  if (!query) return query.error().message();
  std::string shown;
  for (const Query::Word& word : query->words()) {
    if (&word != &query->words().front()) {
      shown += word.op == Query::Operator::kAnd ? " & " : " | ";
    }
    if (word.field) shown += fmt::format("{}:", *word.field);
    for (const std::string& term : word.terms) {
      if (&term != &word.terms.front()) shown += '+';
      shown += term;
    }
  }
  return shown;
}

TEST(Query, JoinsItsWordsFromLeftToRight) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"", "empty query"},
      {" \t\n ", "empty query"},
      {"the of", "empty query"},
      {"AND", "empty query"},
      {"AND cat", "cat"},
      {"cat AND", "cat"},
      {"Red apples", "red | appl"},
      {"a1 OR b AND c", "a1 | b & c"},
      {"cat and dog", "cat | dog"},
      {"cat AND the dog", "cat & dog"},
      {"cat AND the dog fish", "cat & dog | fish"},
      {"cat AND OR dog", "cat | dog"},
      {"cat\u2003AND\u00a0dog", "cat & dog"},
      {"well-known (words)*", "well+known | word"},
      {"community_name:river", "2:river"},
      {"review_content:a1-b", "4:a1+b"},
      {"Community_Name:river", "river"},
      {":river river:", "river | river"},
      {"edge_name_and_fact:x-9:y", "3:x+9+y"},
  };
  for (const auto& [text, words] : kCases) EXPECT_EQ(shown(text), words) << text;
}

TEST(Query, NamesEachTermOnce) {
  EXPECT_THAT(Query::parse("zebra Cats community_name:cats dog-cat", {})->terms(),
              testing::ElementsAre("cat", "dog", "zebra"));
}

}  // namespace
}  // namespace kelbrant::index
