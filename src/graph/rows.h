// Rows of any family as owned copies, one at a time, all under a prefix, or in chunks. Whoever only
// looks at each row is better served by the visitors of "storage/scan.h", which copy nothing.
//
// An absent row is an answer. A scan that the engine could not finish is an error, never a shorter
// list.

#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "graph/error.h"
#include "rivize/txn.h"
#include "wire/codec.h"

namespace kelbrant::graph {

Result<std::optional<Bytes>> get_optional(rivize::Txn& txn, rivize::ColumnFamily& family,
                                          ByteView key);

template <wire::Message Record>
Result<std::optional<Record>> get_record(rivize::Txn& txn, rivize::ColumnFamily& family,
                                         ByteView key) {
  const std::optional<ByteView> row = TRY(txn.find(family, key));
  if (!row) return std::nullopt;
  return wire::decode<Record>(*row);
}

struct Row {
  Bytes key;
  Bytes value;

  bool operator==(const Row&) const = default;
};

// In key order, without a limit.
Result<std::vector<Row>> collect_prefix(rivize::Txn& txn, rivize::ColumnFamily& family,
                                        ByteView prefix);
inline constexpr auto& prefix_iter = collect_prefix;

// The first `limit` of them that come after the key `after`.
Result<std::vector<Row>> scan_prefix_chunk(rivize::Txn& txn, rivize::ColumnFamily& family,
                                           ByteView prefix, std::optional<ByteView> after,
                                           uint64_t limit);

// Remembers a place under a prefix. It holds no transaction, so a long walk may take a new one for
// every chunk.
class PrefixPager {
 public:
  explicit PrefixPager(ByteView prefix) : prefix_(prefix) {}

  // Nothing once a chunk has come back empty, and from then on. After a failure it has not moved.
  Result<std::optional<std::vector<Row>>> next_chunk(rivize::Txn& txn, rivize::ColumnFamily& family,
                                                     uint64_t limit);

 private:
  Bytes prefix_;
  std::optional<Bytes> after_;
  bool done_ = false;
};

}  // namespace kelbrant::graph
