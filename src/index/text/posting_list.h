// The postings of one term, ordered by the scopes of the documents, so that those of one tenant lie
// side by side. They are kept in short blocks, so that a change moves one block, or copies it if a
// search still reads it, and not the whole list.

#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "index/text/cow.h"

namespace kelbrant::index {

// The sort key of a document in every list. Both numbers are those of `Documents`.
struct Place {
  uint32_t scope = 0;
  uint32_t document = 0;

  auto operator<=>(const Place&) const = default;
};

struct Posting {
  Place place;
  uint32_t frequency = 0;  // how often the document has the term
};

// A range of scopes, the last one included.
struct ScopeRange {
  uint32_t first = 0;
  uint32_t last = 0;
};

class PostingList {
 public:
  PostingList() = default;
  // Of postings in ascending order of their places.
  explicit PostingList(std::span<const Posting> postings);

  // Replaces an earlier posting of the document, if there is one.
  void put(const Posting& posting);
  void erase(Place place);

  size_t size() const { return size_; }
  size_t bytes() const;

  std::optional<uint32_t> frequency(Place place) const;

  // Appends the postings in these scopes, in order, as the pieces that they lie in.
  void find(ScopeRange scopes, std::vector<std::span<const Posting>>& pieces) const;

 private:
  static constexpr size_t kBlockSize = 512;

  struct Block {
    Place first;  // at or before the first posting, and after the block before
    Cow<std::vector<Posting>> postings;  // never empty
  };

  // The block that holds the place, or would.
  size_t block_of(Place place) const;

  std::vector<Block> blocks_;
  size_t size_ = 0;
};

}  // namespace kelbrant::index
