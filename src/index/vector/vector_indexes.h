// What a shard's engine asks of the vector indexes. They live in memory on each node, follow the
// log of vector changes that the state machine writes (`v_log`), and keep their own place in it.

#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"
#include "storage/store.h"

namespace kelbrant::index {

struct VectorIndexError {
  std::string text;

  const std::string& message() const { return text; }
};

// When an index is written to disk: once this fraction of it or this many vectors have changed, or
// once it has waited so long with a change.
struct PersistencePolicy {
  double changed_fraction = 0.125;
  uint64_t changed_vectors = 4096;
  std::chrono::seconds interval{120};
};

struct VectorIndexSize {
  uint32_t shard = 0;
  uint8_t vector_kind = 0;
  uint64_t nodes = 0;  // tombstones included
  uint64_t live = 0;

  bool operator==(const VectorIndexSize&) const = default;
};

// May be called from many threads at once.
class VectorIndexes {
 public:
  virtual ~VectorIndexes() = default;

  virtual void enable_persistence(const PersistencePolicy& policy) = 0;

  // Makes the shard's indexes anew: from their own rows if those are sound, else from the vectors.
  virtual Result<void, VectorIndexError> hydrate_shard(const storage::Store& store,
                                                       uint32_t shard) = 0;

  // Brings the shard's indexes up to this applied index, and writes them if the policy says so.
  virtual Result<void, VectorIndexError> maintain_after_commit(const storage::Store& store,
                                                               uint32_t shard,
                                                               uint64_t applied_index) = 0;

  virtual std::vector<VectorIndexSize> index_sizes() const = 0;
};

}  // namespace kelbrant::index
