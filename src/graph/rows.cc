#include "graph/rows.h"

#include <limits>

#include "storage/scan.h"

namespace kelbrant::graph {

Result<std::optional<Bytes>> get_optional(rivize::Txn& txn, rivize::ColumnFamily& family,
                                          ByteView key) {
  return std::optional<Bytes>(TRY(txn.find(family, key)));
}

Result<std::vector<Row>> collect_prefix(rivize::Txn& txn, rivize::ColumnFamily& family,
                                        ByteView prefix) {
  return scan_prefix_chunk(txn, family, prefix, std::nullopt, std::numeric_limits<uint64_t>::max());
}

Result<std::vector<Row>> scan_prefix_chunk(rivize::Txn& txn, rivize::ColumnFamily& family,
                                           ByteView prefix, std::optional<ByteView> after,
                                           uint64_t limit) {
  std::vector<Row> rows;
  if (limit == 0) return rows;
  const auto copy = [&](ByteView key, ByteView value) {
    rows.push_back({Bytes(key), Bytes(value)});
    return rows.size() < limit ? storage::Walk::kContinue : storage::Walk::kStop;
  };
  TRY(after ? storage::scan_prefix_after(txn, family, prefix, *after, copy)
            : storage::scan_prefix(txn, family, prefix, copy));
  return rows;
}

Result<std::optional<std::vector<Row>>> PrefixPager::next_chunk(rivize::Txn& txn,
                                                                rivize::ColumnFamily& family,
                                                                uint64_t limit) {
  if (done_) return std::nullopt;
  std::vector<Row> rows = TRY(scan_prefix_chunk(txn, family, prefix_, after_, limit));
  done_ = rows.empty();
  if (done_) return std::nullopt;
  after_ = rows.back().key;
  return rows;
}

}  // namespace kelbrant::graph
