#include "graph/meta.h"

#include <fmt/core.h>

namespace kelbrant::graph {

using storage::MetaTag;

Result<uint64_t> read_meta_number(const ShardView& at, MetaTag tag, std::string_view name) {
  const std::optional<ByteView> row = TRY(at.find(Cf::kSMeta, keys::meta_key(at.shard, tag)));
  if (!row) return 0;
  if (row->size() != sizeof(uint64_t)) {
    return fail(malformed(fmt::format("{} is not 8 bytes", name)));
  }
  return load_le<uint64_t>(row->data());
}

Result<> write_meta_number(const ShardView& at, MetaTag tag, uint64_t number) {
  Bytes row;
  append_le(row, number);
  return at.txn.put(at.store[Cf::kSMeta], keys::meta_key(at.shard, tag), row);
}

}  // namespace kelbrant::graph
