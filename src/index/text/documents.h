// The table of all elements with a searchable text, in a few bytes each: the uuid, the number of
// terms, and the scope, which stands for the access tag (`Scopes`). Posting lists and searches
// refer to a document by its number here. The numbers of removed documents are reused.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "graph/text/fields.h"
#include "index/text/cow.h"
#include "index/text/posting_list.h"
#include "storage/ids.h"
#include "storage/keys.h"

namespace kelbrant::index {

using storage::Uuid16;

// The scope of a document that has just been added. No search looks there.
inline constexpr uint32_t kNoScope = 0xffff'ffff;

class DocumentPages {
 public:
  const Uuid16& uuid(uint32_t document) const {
    return page(document).uuids[document % Page::kSize];
  }
  uint32_t length(uint32_t document) const {
    return page(document).lengths[document % Page::kSize];
  }
  uint32_t scope(uint32_t document) const { return page(document).scopes[document % Page::kSize]; }
  uint8_t field(uint32_t document) const { return page(document).fields[document % Page::kSize]; }
  Place place(uint32_t document) const { return {scope(document), document}; }

 private:
  friend class Documents;

  struct Page {
    static constexpr size_t kSize = 1024;

    std::array<uint32_t, kSize> lengths;
    std::array<uint32_t, kSize> scopes;
    std::array<Uuid16, kSize> uuids;
    std::array<uint8_t, kSize> fields;
  };

  const Page& page(uint32_t document) const { return *pages_[document / Page::kSize]; }
  Page& edit(uint32_t document) { return pages_[document / Page::kSize].edit(); }

  std::vector<Cow<Page>> pages_;
};

// Copies are cheap (copy-on-write), and stay as they are when the original changes.
class Documents {
 public:
  // A node and an edge may have the same uuid.
  std::optional<uint32_t> find(const Uuid16& uuid, storage::ElementKind kind) const;

  // Adds a document without terms, in `kNoScope`. The element must not have one yet.
  uint32_t add(const Uuid16& uuid, uint8_t field);
  void remove(uint32_t document);

  void set_length(uint32_t document, uint32_t length) {
    pages_.edit().edit(document).lengths[document % DocumentPages::Page::kSize] = length;
  }
  void set_scope(uint32_t document, uint32_t scope) {
    pages_.edit().edit(document).scopes[document % DocumentPages::Page::kSize] = scope;
  }

  size_t count() const { return count_; }
  const Cow<DocumentPages>& pages() const { return pages_; }

 private:
  static constexpr uint32_t kNone = 0xffff'ffff;

  // Where the element's number is in the table, or would be put.
  size_t slot_of(const Uuid16& uuid, storage::ElementKind kind) const;
  void grow();

  Cow<DocumentPages> pages_;
  Cow<std::vector<uint32_t>> slots_;  // a hash table of numbers
  size_t count_ = 0;
  uint32_t end_ = 0;             // all numbers are below
  uint32_t first_free_ = kNone;  // of a list that is linked through `lengths`
};

// By the field that it is in.
inline storage::ElementKind kind_of(uint8_t field) {
  return field == graph::fields::kEdgeNameAndFact ? storage::ElementKind::kEdge
                                                  : storage::ElementKind::kNode;
}

}  // namespace kelbrant::index
