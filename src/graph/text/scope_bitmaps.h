// The docids of one shard, grouped by access tag, so that a full-text search can honour what its
// caller may see without reading a record for each hit. Built for one search, then only read.

#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include <boost/container/deque.hpp>
#include <roaring/roaring.hh>

#include "graph/error.h"
#include "storage/ids.h"
#include "storage/store.h"

namespace kelbrant::graph {

class Bm25ScopeBitmaps {
 public:
  // Null if no element has the tag.
  const Roaring* bitmap(storage::AclTag tag) const;

  // Of every group and content tag.
  Roaring union_non_pack() const;

  // Nothing for an element that is in no bitmap.
  std::optional<uint32_t> docid(const storage::Uuid16& element) const;

 private:
  friend class ScopeBuilder;

  struct Element {
    storage::Uuid16 uuid;
    uint32_t docid;
    uint32_t scope;  // a place in `bitmaps_`, or beyond them
  };

  // A vector would copy the elements as it grows, and the standard deque's small pieces end up so
  // scattered that a walk over them waits for memory at each.
  using LargePieces = boost::container::deque_options_t<boost::container::block_bytes<64 << 10>>;

  boost::container::deque<Element, void, LargePieces> elements_;  // sorted by uuid
  std::unordered_map<storage::AclTag, uint32_t> scopes_;
  std::vector<Roaring> bitmaps_;
};

// Of the shard as it is now. An element without a record or a proper tag is in no bitmap.
Result<Bm25ScopeBitmaps> build_bm25_scope_bitmaps(const storage::Store& store, uint32_t shard);

}  // namespace kelbrant::graph
