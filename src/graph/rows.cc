#include "graph/rows.h"

namespace kelbrant::graph {

Result<std::optional<Bytes>> get_optional(rivize::Txn& txn, rivize::ColumnFamily& family,
                                          ByteView key) {
  return std::optional<Bytes>(TRY(txn.find(family, key)));
}

}  // namespace kelbrant::graph
