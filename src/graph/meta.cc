#include "graph/meta.h"

#include <fmt/core.h>

namespace kelbrant::graph {

using storage::MetaTag;

Result<uint64_t> read_meta_number(rivize::Txn& txn, const Store& store, uint32_t shard, MetaTag tag,
                                  std::string_view name) {
  const std::optional<ByteView> row = TRY(txn.find(store[Cf::kSMeta], keys::meta_key(shard, tag)));
  if (!row) return 0;
  if (row->size() != sizeof(uint64_t)) {
    return fail(malformed(fmt::format("{} is not 8 bytes", name)));
  }
  return load_le<uint64_t>(row->data());
}

Result<> write_meta_number(rivize::Txn& txn, const Store& store, uint32_t shard, MetaTag tag,
                           uint64_t number) {
  Bytes row;
  append_le(row, number);
  return txn.put(store[Cf::kSMeta], keys::meta_key(shard, tag), row);
}

}  // namespace kelbrant::graph
