#include "index/text/query.h"

#include <algorithm>
#include <utility>

#include "base/text/text.h"
#include "graph/text/fields.h"

namespace kelbrant::index {
std::optional<uint8_t> resolve_field(std::string_view name) {
  const auto& names = graph::fields::kNames;
  const auto* const found = std::ranges::find(names, name);
  if (found == names.end()) return std::nullopt;
  return static_cast<uint8_t>(found - names.begin());
}

Result<Query, QueryParseError> Query::parse(std::string_view text,
                                            const graph::Tokenizer& tokenizer) {
  Query query;
  Operator op = Operator::kOr;
  for (std::string_view word : split_words(text)) {
    if (!query.words_.empty() && (word == "AND" || word == "OR")) {
      op = word == "AND" ? Operator::kAnd : Operator::kOr;
      continue;
    }
    std::optional<uint8_t> field;
    const size_t colon = word.find(':');
    if (colon != 0 && colon < word.size() - 1) {
      field = resolve_field(word.substr(0, colon));
      word.remove_prefix(colon + 1);
    }
    // A word that the index leaves out leaves the operator to the next one.
    std::vector<std::string> terms = tokenizer.tokenize(word);
    if (terms.empty()) continue;
    query.words_.push_back({std::exchange(op, Operator::kOr), field, std::move(terms)});
  }
  if (query.words_.empty()) return fail(QueryParseError());
  return query;
}

std::vector<std::string> Query::terms() const {
  std::vector<std::string> terms;
  for (const Word& word : words_) terms.insert(terms.end(), word.terms.begin(), word.terms.end());
  std::ranges::sort(terms);
  const auto repeated = std::ranges::unique(terms);
  terms.erase(repeated.begin(), repeated.end());
  return terms;
}

}  // namespace kelbrant::index
