#include "exec/search/brief.h"

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/text/text.h"
#include "base/text/utf8.h"
#include "graph/text/fields.h"
#include "graph/text/tokenizer.h"
#include "graph/text/unicode.h"
#include "index/text/scorer.h"

namespace kelbrant::exec::search {
namespace {

struct Sentence {
  std::string text;
  float score;
};

// The next piece of the text, up to and with the character that ends it, before a blank: "3.5" is
// one word.
std::string_view take_sentence(std::string_view& rest) {
  constexpr std::string_view kBlanks = " \t\r\n";
  size_t end = 0;
  do {
    end = std::min(rest.find_first_of(".!?", end), rest.size() - 1) + 1;
  } while (end < rest.size() && !kBlanks.contains(rest[end]));
  const std::string_view sentence = rest.substr(0, end);
  rest.remove_prefix(end);
  return trim_white_space(sentence);
}

// By what sentences are compared: "Tea?" is the same as "tea".
std::string wording(std::string_view sentence) {
  std::string wording;
  graph::append_lowercase(wording, sentence.substr(0, sentence.find_last_not_of(".!?") + 1));
  return wording;
}

}  // namespace

Result<std::string> extractive_brief(index::TextIndex& index, const graph::AclFilter& episodes,
                                     std::span<const std::string_view> texts,
                                     std::string_view query, size_t sentences,
                                     const std::stop_token& caller) {
  std::map<std::string, float, std::less<>> weights;
  for (const auto& [term, _] :
       graph::term_freqs(query) | std::views::take(index::Query::kMostTerms)) {
    weights[term] = TRY(index::term_idf(index, graph::fields::kEpisodeContent, term, episodes));
  }

  std::set<std::string> asked;
  for (std::string_view rest = query; !rest.empty();) asked.insert(wording(take_sentence(rest)));

  std::vector<Sentence> best;  // in order
  for (std::string_view rest : texts) {
    while (!rest.empty() && !weights.empty() && !caller.stop_requested()) {
      std::string sentence = utf8_lossy(take_sentence(rest));
      float score = 0;
      for (const auto& [term, count] : graph::term_freqs(sentence)) {
        const auto weight = weights.find(term);
        if (weight != weights.end()) score += weight->second * static_cast<float>(count);
      }
      if (!(score > 0) || asked.contains(wording(sentence))) continue;
      if (std::ranges::count(best, sentence, &Sentence::text) > 0) continue;
      const auto place = std::ranges::upper_bound(best, score, std::greater(), &Sentence::score);
      best.insert(place, {std::move(sentence), score});
      if (best.size() > sentences) best.pop_back();
    }
  }

  std::string brief;
  for (const Sentence& sentence : best) {
    if (!brief.empty()) brief += ' ';
    brief += sentence.text;
  }
  return brief;
}

}  // namespace kelbrant::exec::search
