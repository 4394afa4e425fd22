#include "graph/text/postings.h"

#include <optional>

#include "graph/text/tokenizer.h"

namespace kelbrant::graph::postings {
namespace {

int64_t length_of(const TermFreqs& freqs) {
  uint32_t length = 0;
  for (const auto& [term, frequency] : freqs) length += frequency;
  return length;
}

void change_terms(PostingSink& sink, uint8_t field, const storage::Uuid16& element,
                  const TermFreqs& before, const TermFreqs& after) {
  for (const auto& [term, frequency] : after) {
    const uint32_t* earlier = before.get(term);
    if (!earlier || *earlier != frequency) sink.put_post(field, term, element, frequency);
    if (!earlier) sink.bump_df(field, term, +1);
  }
  for (const auto& [term, frequency] : before) {
    if (after.contains(term)) continue;
    sink.del_post(field, term, element);
    sink.bump_df(field, term, -1);
  }
}

}  // namespace

void maintain(PostingSink& sink, const storage::Uuid16& element, ElementRef before,
              ElementRef after) {
  const std::optional<fields::Document> old_doc = fields::extract(before);
  const std::optional<fields::Document> new_doc = fields::extract(after);
  if (old_doc == new_doc) return;

  const TermFreqs old_terms = old_doc ? term_freqs(old_doc->text) : TermFreqs();
  const TermFreqs new_terms = new_doc ? term_freqs(new_doc->text) : TermFreqs();
  const int64_t old_length = length_of(old_terms);
  const int64_t new_length = length_of(new_terms);

  if (old_doc && new_doc && old_doc->field == new_doc->field) {
    change_terms(sink, new_doc->field, element, old_terms, new_terms);
    if (new_length == old_length) return;
    sink.set_doclen(new_doc->field, element, new_length);
    sink.bump_corpus(new_doc->field, 0, new_length - old_length);
    return;
  }
  if (old_doc) {
    change_terms(sink, old_doc->field, element, old_terms, {});
    sink.del_doclen(old_doc->field, element);
    sink.bump_corpus(old_doc->field, -1, -old_length);
  }
  if (new_doc) {
    change_terms(sink, new_doc->field, element, {}, new_terms);
    sink.set_doclen(new_doc->field, element, new_length);
    sink.bump_corpus(new_doc->field, +1, new_length);
  }
}

}  // namespace kelbrant::graph::postings
