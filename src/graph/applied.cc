#include "graph/applied.h"

namespace kelbrant::graph {

Result<uint64_t> read_applied_index_in_txn(rivize::Txn& txn, const Store& store, uint32_t shard) {
  const Key key = keys::meta_key(shard, storage::MetaTag::kAppliedIndex);
  const std::optional<ByteView> row = TRY(txn.find(store[Cf::kSMeta], key));
  if (!row) return 0;
  if (row->size() != sizeof(uint64_t)) {
    return fail(GraphError::malformed("applied-index is not 8 bytes"));
  }
  return load_le<uint64_t>(row->data());
}

}  // namespace kelbrant::graph
