// How a vector index follows the store: it is built from the vectors (`v_vec`), kept up to date
// from the log of their changes (`v_log`), and written to rows of its own (`v_hnsw`), from which it
// is loaded much faster than it was built. docs/indexes.md shows those rows.
//
// All functions read through the given transaction, and leave the index as it sees the vectors.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "graph/builtins/vector_kinds.h"
#include "graph/error.h"
#include "index/vector/query.h"
#include "rivize/txn.h"
#include "storage/shard_view.h"

namespace kelbrant::index {

class Team;
class VectorIndex;

using graph::kVectorKinds;

// Vectors of other kinds belong to edges.
constexpr bool belongs_to_nodes(uint8_t kind) { return kind != graph::kFactVectors; }

// The vectors of one kind in a shard.
struct VectorRows {
  const storage::Store& store;
  uint32_t shard;
  uint8_t kind;
};

// Builds the index anew.
Result<std::unique_ptr<VectorIndex>> bulk_build_from_vvec(rivize::Txn& txn, const VectorRows& rows,
                                                          Team& team);

// Loads the stored image, and applies what has changed since. Fails if the image is damaged, and
// builds the index anew if there is none.
Result<std::unique_ptr<VectorIndex>> load(rivize::Txn& txn, const VectorRows& rows, Team& team);

// The elements whose vectors were set or deleted after `applied_index`, by kind; each once, in the
// order of the log.
using ChangedVectors = std::array<std::vector<Uuid16>, kVectorKinds>;
Result<ChangedVectors> changed_since(const storage::ShardView& at, uint64_t applied_index);

// Updates the index to the vectors that these elements have now.
Result<> replay(rivize::Txn& txn, const VectorRows& rows, std::span<const Uuid16> changed,
                VectorIndex& index, Team& team);

// Nothing if the element has no record, or its tag is malformed.
Result<std::optional<AclTag>> record_acl_tag(rivize::Txn& txn, const VectorRows& rows,
                                             const Uuid16& element);

// Write the image, as of `applied_index`, into the transaction, and return the number of rows
// written. `persist_incremental` writes only dirty nodes if an image is stored.
Result<uint64_t> persist_full(rivize::Txn& txn, const VectorRows& rows, const VectorIndex& index,
                              uint64_t applied_index);
Result<uint64_t> persist_incremental(rivize::Txn& txn, const VectorRows& rows,
                                     const VectorIndex& index, uint64_t applied_index);

}  // namespace kelbrant::index
