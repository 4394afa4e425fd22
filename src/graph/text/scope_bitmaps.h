// The docids of one shard, grouped by access tag, so that a full-text search can honour what its
// caller may see without reading a record for each hit. Built for one search, then only read.

#pragma once

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include <roaring/roaring.hh>

#include "graph/error.h"
#include "storage/ids.h"
#include "storage/store.h"

namespace kelbrant::graph {

class Bm25ScopeBitmaps {
 public:
  class Builder;

  // Null if no element was filed under the tag.
  const Roaring* bitmap(storage::AclTag tag) const;

  // Of every group and content tag.
  Roaring union_non_pack() const;

  std::optional<uint32_t> docid(const storage::Uuid16& element) const;

 private:
  struct Element {
    storage::Uuid16 uuid;
    uint32_t docid;
  };

  std::unordered_map<storage::AclTag, Roaring> bitmaps_;
  std::vector<Element> elements_;  // sorted by uuid
};

// Docids arrive in no order, and a bitmap grows cheaply only at its end: the builder notes each
// one's bitmap in a table, and fills them all in one ascending pass.
class Bm25ScopeBitmaps::Builder {
 public:
  // Elements come in ascending order. A docid that comes again moves to the later tag.
  void insert(storage::AclTag tag, const storage::Uuid16& element, uint32_t docid);

  Bm25ScopeBitmaps finish() &&;

 private:
  static constexpr uint32_t kPageSize = 1 << 14;

  Bm25ScopeBitmaps scopes_;
  // By docid. A page stays empty until one of its docids comes.
  std::vector<std::vector<Roaring*>> pages_;
};

// Of the shard as it is now. An element without a record or a proper tag is in no bitmap.
Result<Bm25ScopeBitmaps> build_bm25_scope_bitmaps(const storage::Store& store, uint32_t shard);

}  // namespace kelbrant::graph
