// The second form of a table's index: a tree, whose leaves hold in turn what the flat index has in
// one list (see docs/table-format.md). Both give the same `TableIndex` in memory.

#pragma once

#include <span>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "rivize/common/byte_reader.h"
#include "rivize/error.h"
#include "rivize/table/format.h"

namespace kelbrant::rivize {

// Returns the root. `write_block` is called for each node, the root last.
Result<Extent> write_btree_index(ByteView smallest_key, std::span<const IndexEntry> entries,
                                 FunctionRef<Result<Extent>(ByteView)> write_block);

// Visits the lists of entries in their order. A damaged tree ends in `Corruption`, even if its
// nodes share children or are their own.
Result<> read_btree_index(Extent root, FunctionRef<Result<Bytes>(Extent)> read_block,
                          FunctionRef<Result<>(ByteReader&)> visit);

}  // namespace kelbrant::rivize
