#include "exec/search/brief.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "base/text/text.h"
#include "graph/text/fields.h"
#include "graph/text/tokenizer.h"
#include "index/text/scorer.h"

namespace kelbrant::exec::search {
namespace {

struct Sentence {
  std::string_view text;
  float score;
};

// The next piece of the text, up to and with the character that ends it. "3.5" is two.
std::string_view take_sentence(std::string_view& rest) {
  const size_t end = std::min(rest.find_first_of(".!?"), rest.size() - 1) + 1;
  const std::string_view sentence = rest.substr(0, end);
  rest.remove_prefix(end);
  return trim_white_space(sentence);
}

}  // namespace

index::ScorerResult<std::string> extractive_brief(index::TextIndex& index,
                                                  const graph::AclFilter& episodes,
                                                  std::span<const std::string> texts,
                                                  std::string_view query, size_t sentences) {
  const graph::Tokenizer tokenizer;
  std::map<std::string, float, std::less<>> weights;
  for (const auto& [term, _] : tokenizer.term_freqs(query)) {
    weights[term] = TRY(index::term_idf(index, graph::fields::kEpisodeContent, term, episodes));
  }

  std::vector<Sentence> found;
  for (std::string_view rest : texts) {
    while (!rest.empty() && !weights.empty()) {
      const std::string_view sentence = take_sentence(rest);
      float score = 0;
      for (const auto& [term, count] : tokenizer.term_freqs(sentence)) {
        const auto weight = weights.find(term);
        if (weight != weights.end()) score += weight->second * static_cast<float>(count);
      }
      if (score > 0) found.push_back({sentence, score});
    }
  }
  std::ranges::stable_sort(found, std::greater(), &Sentence::score);

  std::string brief;
  for (const Sentence& sentence : std::span(found).first(std::min(sentences, found.size()))) {
    if (!brief.empty()) brief += ' ';
    brief += sentence.text;
  }
  return brief;
}

}  // namespace kelbrant::exec::search
