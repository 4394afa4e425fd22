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

// Loads the stored image, and applies what has changed since. Fails if the image is damaged; null
// if there is none.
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

// Writes the image of an index in batches, each in a transaction of its own, so that it takes
// little memory however large the index is. Between them the index may change, so rows can be newer
// than the header, which comes last: it names the applied index at the beginning, and `v_log` has
// what came later. Until then the header of the image before holds, if this index has one.
class ImageWriter {
 public:
  // Use `persist_full` or `persist_incremental`.
  ImageWriter(const VectorRows& rows, VectorIndex& index, uint64_t applied_index,
              std::optional<Bytes> old_rows);

  // True if this was the last batch.
  Result<bool> write_batch(rivize::Txn& txn);

  uint64_t rows_written() const { return rows_written_; }

 private:
  Result<bool> write_nodes(rivize::Txn& txn);

  const VectorRows rows_;
  VectorIndex& index_;
  Bytes header_;
  std::optional<Bytes> old_rows_;  // where those that are still to be removed begin
  // The part that is being written, and its next node.
  size_t length_ = 0;
  uint32_t id_ = 0;
  uint64_t rows_written_ = 0;
};

// Writes all of the index, in place of whatever is stored.
ImageWriter persist_full(const VectorRows& rows, VectorIndex& index, uint64_t applied_index);
// Writes only what has changed since the stored image, which must be of this very index.
ImageWriter persist_incremental(const VectorRows& rows, VectorIndex& index, uint64_t applied_index);

// Removes rows from `from` on and below `to`, as many as a batch may write, and moves `from` to the
// next. True if none is left.
Result<bool> remove_batch(rivize::Txn& txn, rivize::ColumnFamily& family, Bytes& from, ByteView to);

}  // namespace kelbrant::index
