#include "graph/applied.h"

#include "graph/meta.h"

namespace kelbrant::graph {

Result<uint64_t> read_applied_index_in_txn(const ShardView& at) {
  return read_meta_number(at, storage::MetaTag::kAppliedIndex, "applied-index");
}

}  // namespace kelbrant::graph
