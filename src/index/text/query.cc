#include "index/text/query.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text/text.h"
#include "base/text/utf8.h"
#include "graph/text/fields.h"
#include "graph/text/tokenizer.h"
#include "graph/text/unicode.h"

namespace kelbrant::index {

bool is_of_unspaced_script(std::string_view term) {
  return graph::CharProperties::of(take_code_point(term)).word_break() == graph::WordBreak::kOther;
}

std::optional<uint8_t> resolve_field(std::string_view name) {
  const auto& names = graph::fields::kNames;
  const auto* const found = std::ranges::find(names, name);
  if (found == names.end()) return std::nullopt;
  return static_cast<uint8_t>(found - names.begin());
}

Result<Query, QueryParseError> Query::parse(std::string_view text) {
  Query query;
  Operator op = Operator::kOr;
  size_t terms = 0;
  // Words since the operator last changed. To ask for one of them again changes nothing.
  std::set<std::pair<std::optional<uint8_t>, std::vector<std::string>>> known;
  for (std::string_view word : split_words(text)) {
    if (!query.words_.empty() && (word == "AND" || word == "OR")) {
      op = word == "AND" ? Operator::kAnd : Operator::kOr;
      continue;
    }
    std::optional<uint8_t> field;
    std::vector<std::string> behind_colon;
    const size_t colon = word.find(':');
    if (colon > 0 && colon < word.size() - 1) {
      const std::string_view rest = word.substr(colon + 1);
      field = resolve_field(word.substr(0, colon));
      if (field || rest.starts_with("//")) {
        word = rest;
      } else {
        behind_colon = graph::distinct_terms(rest);
      }
    }
    // An operator before a stop word applies to the next word.
    std::vector<std::string> found = graph::distinct_terms(word);
    if (found.empty()) continue;
    std::vector<Word> alternatives;
    if (op == Operator::kOr && std::ranges::any_of(found, is_of_unspaced_script)) {
      // A whole sentence, of which an answer has only a part.
      for (std::string& term : found) alternatives.push_back({op, field, {std::move(term)}});
    } else if (op == Operator::kOr && !behind_colon.empty()) {
      alternatives = {{op, field, std::move(found)}, {op, field, std::move(behind_colon)}};
    } else {
      alternatives = {{op, field, std::move(found), std::move(behind_colon)}};
    }
    op = Operator::kOr;
    for (Word& next : alternatives) {
      if (query.words_.size() > 1 && next.op != query.words_.back().op) known.clear();
      if (!known.emplace(next.field, next.terms).second) continue;
      const size_t room = kMostTerms - terms;
      if (next.terms.size() + next.or_terms.size() > room) {
        next.or_terms.clear();
        next.terms.resize(std::min(next.terms.size(), room));
        if (!next.terms.empty()) query.words_.push_back(std::move(next));
        return query;
      }
      terms += next.terms.size() + next.or_terms.size();
      query.words_.push_back(std::move(next));
    }
  }
  if (query.words_.empty()) return fail(QueryParseError());
  return query;
}

std::vector<std::string> Query::terms() const {
  std::vector<std::string> terms;
  for (const Word& word : words_) {
    terms.insert(terms.end(), word.terms.begin(), word.terms.end());
    terms.insert(terms.end(), word.or_terms.begin(), word.or_terms.end());
  }
  std::ranges::sort(terms);
  const auto repeated = std::ranges::unique(terms);
  terms.erase(repeated.begin(), repeated.end());
  return terms;
}

}  // namespace kelbrant::index
