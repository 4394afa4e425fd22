#include "graph/text/tokenizer.h"

#include <algorithm>
#include <memory>
#include <unordered_set>
#include <utility>

#include <libstemmer.h>

#include "base/result.h"
#include "base/text/normal_form.h"
#include "base/text/utf8.h"
#include "graph/text/unicode.h"
#include "graph/text/words.h"

namespace kelbrant::graph {
namespace {

constexpr std::string_view kStopWords[] = {
    "a",   "an",    "and",  "are",   "as",    "at",   "be",   "but", "by",  "for",  "if",
    "in",  "into",  "is",   "it",    "no",    "not",  "of",   "on",  "or",  "such", "that",
    "the", "their", "then", "there", "these", "they", "this", "to",  "was", "will", "with"};
static_assert(std::ranges::is_sorted(kStopWords));

// Gives a word one spelling, however it was typed: with plain quotes, without invisible characters
// such as soft hyphens and joiners, and with letters and their accents composed.
void unify_spelling(std::string& word) {
  const auto is_ascii = [](char c) { return static_cast<uint8_t>(c) < 0x80; };
  if (std::ranges::all_of(word, is_ascii)) return;
  constexpr std::u32string_view kApostrophes = U"\u2018\u2019\u02bb\u02bc\u05f3\uff07";
  constexpr std::u32string_view kJoiners = U"\u200c\u200d";
  const auto plain = [&](char32_t character) {
    if (kApostrophes.contains(character)) return U'\'';
    return character == U'\u05f4' ? U'"' : character;
  };
  std::string unified;
  bool is_known = true;
  for (std::string_view rest = word; !rest.empty();) {
    const char32_t character = take_code_point(rest);
    const CharProperties properties = CharProperties::of(character);
    if (properties.word_break() == WordBreak::kFormat) continue;
    if (kJoiners.contains(character)) continue;
    is_known &= properties.is_alphanumeric() || properties.word_break() != WordBreak::kOther;
    append_code_point(unified, plain(character));
  }
  // Each version of ICU composes the characters of Unicode 15.0 alike, but not later ones.
  word = is_known ? to_nfc(unified) : std::move(unified);
}

// The view holds until the calling thread stems its next word.
std::string_view stem(std::string_view word) {
  // A stemmer keeps the word it works on, so threads cannot share one.
  thread_local const std::unique_ptr<sb_stemmer, void (*)(sb_stemmer*)> stemmer(
      sb_stemmer_new("english", "UTF_8"), sb_stemmer_delete);
  INVARIANT(stemmer != nullptr, "libstemmer has an English stemmer");
  INVARIANT(std::in_range<int>(word.size()), "a word is shorter than 2 GiB");
  const sb_symbol* stemmed =
      sb_stemmer_stem(stemmer.get(), reinterpret_cast<const sb_symbol*>(word.data()),
                      static_cast<int>(word.size()));
  INVARIANT(stemmed != nullptr, "there is memory to stem a word");
  return {reinterpret_cast<const char*>(stemmed),
          static_cast<size_t>(sb_stemmer_length(stemmer.get()))};
}

}  // namespace

std::string take_term(std::string_view& text) {
  while (!text.empty()) {
    Segment segment = take_segment(text);
    if (!segment.is_word) continue;
    // A vowel sign can make a word of a zero byte before it, but that would end the term in a key.
    if (segment.text.starts_with('\0')) segment.text.remove_prefix(1);
    std::string word;
    append_lowercase(word, segment.text);
    unify_spelling(word);
    const std::string_view term = stem(word);
    if (!term.empty() && !std::ranges::binary_search(kStopWords, term)) return std::string(term);
  }
  return "";
}

std::vector<std::string> tokenize(std::string_view text) {
  std::vector<std::string> terms;
  for (std::string term; !(term = take_term(text)).empty();) terms.push_back(std::move(term));
  return terms;
}

std::vector<std::string> distinct_terms(std::string_view text) {
  std::vector<std::string> terms = tokenize(text);
  if (terms.size() < 2) return terms;
  std::unordered_set<std::string> seen;
  std::erase_if(terms, [&](const std::string& term) { return !seen.insert(term).second; });
  return terms;
}

TermFreqs term_freqs(std::string_view text) {
  std::vector<std::string> terms = tokenize(text);
  std::ranges::sort(terms);
  TermFreqs freqs;
  for (const std::string& term : terms) ++freqs[term];
  return freqs;
}

}  // namespace kelbrant::graph
