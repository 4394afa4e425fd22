#include "index/text/query.h"

#include <fmt/core.h>

#include "base/testing/test.h"

namespace kelbrant::index {
namespace {

// "cat | 2:cat+dog & bird/fish"
std::string shown(std::string_view text) {
  const auto query = Query::parse(text);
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
    for (const std::string& term : word.or_terms) {
      shown += &term == &word.or_terms.front() ? '/' : '+';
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
      // No field: the word may have its colon, or not.
      {"name:Ada", "name:ada | ada"},
      {"did:key:z6 :x", "did:key:z6 | key:z6 | x"},
      {"well AND by:Ada-Lovelace dog", "well & by:ada+lovelac/ada+lovelac | dog"},
      {"https://a1/b2", "a1+b2"},
      // Nothing separates the words of a sentence.
      {"艾达住在哪里？", "艾 | 达 | 住 | 在 | 哪 | 里"},
      {"Ada AND 里斯本", "ada & 里+斯+本"},
      {"community_name:東京タワー", "2:東 | 2:京 | 2:タワー"},
      {":river river:", "river"},
      {"edge_name_and_fact:x-9:y", "3:x+9+y"},
      // A repeated word changes nothing, unless the operator has changed in between.
      {"cat dogs cat dog", "cat | dog"},
      {"cat community_name:cat cat", "cat | 2:cat"},
      {"cat AND dog AND cats", "cat & dog"},
      {"cat dog AND cat", "cat | dog & cat"},
      {"cat AND dog OR cat", "cat & dog | cat"},
      {"well-known-well", "well+known"},
  };
  for (const auto& [text, words] : kCases) EXPECT_EQ(shown(text), words) << text;
}

TEST(Query, NamesEachTermOnce) {
  EXPECT_THAT(Query::parse("zebra Cats community_name:cats dog-cat")->terms(),
              testing::ElementsAre("cat", "dog", "zebra"));
}

TEST(Query, IsCutWhereItGetsLong) {
  const auto numbers = [](size_t count, std::string_view separator) {
    std::string text = "w0";
    for (size_t i = 1; i < count; ++i) text += fmt::format("{}w{}", separator, i);
    return text;
  };
  for (const std::string_view separator : {" ", " AND ", "-"}) {
    const std::string most = numbers(Query::kMostTerms, separator);
    const std::string more = numbers(300'000, separator);
    const Query fits = must(Query::parse(fmt::format("{}{}{}", most, separator, most)));
    EXPECT_EQ(fits.terms().size(), Query::kMostTerms);
    EXPECT_EQ(must(Query::parse(more)).words(), fits.words());
  }
}

}  // namespace
}  // namespace kelbrant::index
