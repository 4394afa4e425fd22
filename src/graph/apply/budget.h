// What one batch may read and write. Reads whose number depends on the stored data, and not on the
// batch, go through here, so that no batch can make every replica read without end. Each row found
// is charged; a miss is free. A charge that passes a limit is still counted.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

class ApplyBudget {
 public:
  static constexpr uint64_t kMaxRows = 1'000'000'000;
  static constexpr uint64_t kMaxBytes = uint64_t{1} << 40;
  // A batch's writes are held in memory until the commit. A batch that needed more than there is
  // would kill every replica, and again at each restart.
  static constexpr uint64_t kMaxWrites = uint64_t{4} << 30;

  explicit ApplyBudget(uint64_t max_rows = kMaxRows, uint64_t max_bytes = kMaxBytes,
                       uint64_t max_writes = kMaxWrites)
      : max_rows_(std::min(max_rows, kMaxRows)),
        max_bytes_(std::min(max_bytes, kMaxBytes)),
        max_writes_(max_writes) {}

  // Fails with `ResourceLimit` "row-count" or "byte-count".
  Result<> charge_row(uint64_t bytes) { return charge(1, bytes); }
  // As if that many rows had been read one by one.
  Result<> charge(uint64_t rows, uint64_t bytes);

  // Fails with `ResourceLimit` "write-size". Scans ask before each page.
  Result<> check_writes(const rivize::Txn& txn) const;
  // Leaves out writes to rows that other replicas may not have, so that all replicas decide alike.
  void exempt_writes(uint64_t size) { exempt_writes_ += size; }

  uint64_t rows_used() const { return rows_used_; }
  uint64_t bytes_used() const { return bytes_used_; }

 private:
  uint64_t max_rows_;
  uint64_t max_bytes_;
  uint64_t max_writes_;
  uint64_t rows_used_ = 0;
  uint64_t bytes_used_ = 0;
  uint64_t exempt_writes_ = 0;
};

// The view holds until the next call on the transaction.
Result<std::optional<ByteView>> find_budgeted(rivize::Txn& txn, rivize::ColumnFamily& family,
                                              ByteView key, ApplyBudget& budget);

// The row must exist and be empty.
Result<> require_empty_point(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView key,
                             std::string_view text_if_absent, ApplyBudget& budget);

// Every row under the prefix in key order, in pages, so that the visitor may delete what it is
// shown. Its first error ends the scan.
Result<> scan_prefix_bounded(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix,
                             ApplyBudget& budget,
                             FunctionRef<Result<>(ByteView key, ByteView value)> visit);

// Stored records, checked against the keys they stand under: damage is `Malformed` or `Decode`.
Result<pb::NodeRecord> decode_stored_node_at(ByteView key, ByteView value, uint32_t shard);
Result<pb::EdgeRecord> decode_stored_edge_at(ByteView key, ByteView value, uint32_t shard);

// Uncharged, for the records that an effect itself changes.
Result<std::optional<pb::NodeRecord>> stored_node(rivize::Txn& txn, const Store& store,
                                                  uint32_t shard, const Uuid16& node);
Result<std::optional<pb::EdgeRecord>> stored_edge(rivize::Txn& txn, const Store& store,
                                                  uint32_t shard, const Uuid16& edge);

Result<std::optional<pb::NodeRecord>> node_record_budgeted(rivize::Txn& txn, const Store& store,
                                                           uint32_t shard, const Uuid16& node,
                                                           ApplyBudget& budget);
Result<std::optional<pb::EdgeRecord>> edge_record_budgeted(rivize::Txn& txn, const Store& store,
                                                           uint32_t shard, const Uuid16& edge,
                                                           ApplyBudget& budget);
Result<std::optional<keys::EdgeHistory>> edge_history_budgeted(rivize::Txn& txn, const Store& store,
                                                               uint32_t shard, const Uuid16& edge,
                                                               ApplyBudget& budget);

}  // namespace kelbrant::graph
