// Turns text into the terms of the full-text index: its words, in lower case, stemmed as English,
// without stop words. Whatever writes or searches the index comes here, so a term is the same bytes
// on both sides and on every replica. Any number of threads may share one tokenizer.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "wire/map.h"

namespace kelbrant::graph {

// How often each term occurs, in ascending byte order of the terms.
using TermFreqs = wire::Map<std::string, uint32_t>;

class Tokenizer {
 public:
  // In the order of the text, repeats included. No term is empty or has a zero byte.
  std::vector<std::string> tokenize(std::string_view text) const;

  TermFreqs term_freqs(std::string_view text) const;

  // Whether a stored term is spelled as today's are. Older versions kept words as they were typed.
  static bool is_current(std::string_view term);
};

}  // namespace kelbrant::graph
