// Finds the vectors of a shard that come from an earlier embedder: those whose length differs from
// that of the present one's vectors. A vector belongs to a node and stands for its name, or to an
// edge and stands for its fact.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "graph/error.h"
#include "storage/ids.h"
#include "storage/store.h"

namespace kelbrant::service {

// The vectors of one kind in a shard, of which those with another length than `dimension` are
// outdated.
struct VectorSet {
  const storage::Store& store;
  uint32_t shard;
  uint8_t kind;  // `kNameVectors` or `kFactVectors`
  uint32_t dimension;
};

struct OutdatedVector {
  storage::Uuid16 element;
  std::string text;  // what to embed
};

// The text of this element's vector, if that is outdated and can be replaced. It cannot if the
// element is gone, has no text, or belongs to an installed pack.
Result<std::optional<std::string>> outdated_text(rivize::Txn& txn, const VectorSet& vectors,
                                                 const storage::Uuid16& element);

// The next ones behind the element `after`, in the order of their uuids: at most `limit`, and fewer
// if their texts are long.
Result<std::vector<OutdatedVector>> find_outdated(rivize::Txn& txn, const VectorSet& vectors,
                                                  std::optional<storage::Uuid16> after,
                                                  size_t limit);

}  // namespace kelbrant::service
