// The vectors of one kind in a shard, whatever their lengths. Only vectors of the same length can
// be compared, so each length has an index of its own, and nobody's searches change with the
// lengths that others store.
//
// Any number of threads may search while one thread changes the index.

#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "base/threads/mutex.h"
#include "graph/acl.h"
#include "index/vector/hnsw.h"
#include "index/vector/query.h"
#include "index/vector/team.h"

namespace kelbrant::index {

class VectorIndex {
 public:
  // --- For many threads ---

  // As `Hnsw` does, among the vectors that are as long as that of the query.
  std::vector<VectorHit> search_filtered_by(const VectorQuery& query,
                                            const graph::AclFilter& filter, Admit admit) const
      EXCLUDES(mutex_);

  // The length that most vectors have, if none has this one.
  std::optional<size_t> other_length(size_t length) const EXCLUDES(mutex_);

  Hnsw::Sizes sizes() const EXCLUDES(mutex_);

  // --- For the thread that changes it ---

  // An element has at most one vector: a new one replaces an older one of any length. A vector
  // without components only removes the old one.
  void insert(std::span<const Hnsw::Element> elements, Team& team) EXCLUDES(mutex_);
  void tombstone(const Uuid16& element);
  void set_tag(const Uuid16& element, std::optional<AclTag> tag);
  bool holds(const Uuid16& element) const;

  // --- What is stored of it (persist.h) ---

  // By their length.
  const std::map<size_t, Hnsw>& parts() const { return parts_; }
  std::map<size_t, Hnsw>& parts() { return parts_; }

  uint64_t dirty_count() const;
  void set_all_dirty();

  // Makes the part, if it is missing.
  Hnsw& part(size_t length, const HnswParams& params = {}) EXCLUDES(mutex_);
  // False if the element was not loaded with a vector of this length.
  bool load_vector(const Uuid16& element, ByteView vector);

 private:
  // The part with the element's newest vector; null if it never had one.
  Hnsw* part_of(const Uuid16& element);

  NewestVectors newest_;
  // The thread that changes the index takes the lock only to add a part. Parts are never removed.
  mutable SharedMutex mutex_;
  std::map<size_t, Hnsw> parts_;
};

}  // namespace kelbrant::index
