#include "graph/applied.h"

#include "graph/meta.h"

namespace kelbrant::graph {

Result<uint64_t> read_applied_index_in_txn(rivize::Txn& txn, const Store& store, uint32_t shard) {
  return read_meta_number(txn, store, shard, storage::MetaTag::kAppliedIndex, "applied-index");
}

}  // namespace kelbrant::graph
