#include "graph/text/tokenizer.h"

#include "base/testing/test.h"
#include "base/threads/thread.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using Terms = std::vector<std::string>;

TEST(Tokenizer, GivesStemmedWordsWithoutStopWords) {
  const std::pair<std::string_view, Terms> cases[] = {
      {"", {}},
      {"the of AND its -- !? 🙂", {}},
      {"The cats, and the dog!", {"cat", "dog"}},
      {"Running runs ran", {"run", "run", "ran"}},
      {"a:b don't e.g. 3.14 1,000 snake_case",
       {"a:b", "don't", "e.g", "3.14", "1,000", "snake_cas"}},
      {"x-ray x/y 1:2", {"x", "ray", "x", "y", "1", "2"}},
      {"ÉCOLE école", {"école", "école"}},
      {"ΟΔΟΣ İ ½", {"οδος", "i\u0307", "½"}},
      {"日本語テスト", {"日", "本", "語", "テスト"}},
      {"left\xffright", {"left", "right"}},
      // Typed on a phone, copied from a web page, or taken from the name of a file.
      {"Ada\u2019s don\u2019t \u2018cats\u2019 об\u02bcєкт", {"ada", "don't", "cat", "об'єкт"}},
      {"«\u202foù\u202f?\u202f» 10\u202f000\u202feuros", {"où", "10", "000", "euro"}},
      {"\u200eri\u00advers\u200f", {"river"}},
      {"Mu\u0308ller \u1112\u1161\u11ab か\u3099", {"müller", "한", "が"}},
      {"\u02bc\u02bcs\u02bc", {}},
      {"צה״ל ג׳ירף ׳מילה׳", {"צה\"ל", "ג'ירף", "מילה"}},
      {"می\u200cخواهم", {"میخواهم"}},
      {"x\0\u093e\0y"sv, {"x", "\u093e", "y"}},
  };
  for (const auto& [text, terms] : cases) {
    EXPECT_EQ(tokenize(text), terms) << text;
  }
}

TEST(Tokenizer, CountsTermsInByteOrderOnManyThreadsAtOnce) {
  std::vector<Thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back("tokenize", [] {
      for (int round = 0; round < 2000; ++round) {
        ASSERT_EQ(term_freqs("Running été runs ran"),
                  (TermFreqs{{"ran", 1}, {"run", 2}, {"été", 1}}));
      }
    });
  }
}

}  // namespace
}  // namespace kelbrant::graph
