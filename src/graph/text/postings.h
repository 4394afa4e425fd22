// What must change in the full-text index when an element changes. It is computed from the two
// versions alone, without a look at the store, so every replica comes to the same rows.

#pragma once

#include <cstdint>
#include <string_view>

#include "graph/text/fields.h"
#include "storage/ids.h"

namespace kelbrant::graph {

// Takes the changes. A sink that can fail keeps its first failure for its owner to look at.
class PostingSink {
 public:
  virtual ~PostingSink() = default;

  virtual void put_post(uint8_t field, std::string_view term, const storage::Uuid16& element,
                        uint32_t frequency) = 0;
  virtual void del_post(uint8_t field, std::string_view term, const storage::Uuid16& element) = 0;

  // The number of terms in a document.
  virtual void set_doclen(uint8_t field, const storage::Uuid16& element, uint32_t length) = 0;
  virtual void del_doclen(uint8_t field, const storage::Uuid16& element) = 0;

  // The number of documents that have a term.
  virtual void bump_df(uint8_t field, std::string_view term, int64_t delta) = 0;

  // The number of documents in a field, and the sum of their lengths.
  virtual void bump_corpus(uint8_t field, int64_t doc_delta, int64_t len_delta) = 0;
};

namespace postings {

// `before` is absent for a new element and `after` for a deleted one.
void maintain(PostingSink& sink, const storage::Uuid16& element, ElementRef before,
              ElementRef after);

}  // namespace postings
}  // namespace kelbrant::graph
