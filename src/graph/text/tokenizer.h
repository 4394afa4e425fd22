// Turns text into the terms of the full-text index: its words, in lower case, stemmed as English,
// without stop words. Whatever writes or searches the index comes here, so a term is the same bytes
// on both sides and on every replica.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "wire/map.h"

namespace kelbrant::graph {

// How often each term occurs, in ascending byte order of the terms.
using TermFreqs = wire::Map<std::string, uint32_t>;

// Removes the first term from the text, with what stands before it. Empty if there is none.
std::string take_term(std::string_view& text);

// In the order of the text, repeats included. No term is empty or has a zero byte.
std::vector<std::string> tokenize(std::string_view text);

// The same with each term once, where it first stands.
std::vector<std::string> distinct_terms(std::string_view text);

TermFreqs term_freqs(std::string_view text);

}  // namespace kelbrant::graph
