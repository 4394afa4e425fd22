#include "graph/apply/budget.h"

#include <limits>
#include <span>
#include <vector>

#include "graph/apply/checks.h"
#include "graph/records.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

constexpr size_t kPageRows = 256;
constexpr size_t kPageBytes = 4 << 20;

uint64_t saturating_sum(uint64_t a, uint64_t b) {
  uint64_t sum = 0;
  return __builtin_add_overflow(a, b, &sum) ? std::numeric_limits<uint64_t>::max() : sum;
}

// Rows that a scan has copied from its iterator and not passed to the visitor yet.
class Page {
 public:
  bool empty() const { return rows_.empty(); }
  bool has_room_for(size_t size) const {
    return empty() || (rows_.size() < kPageRows && bytes_.size() + size <= kPageBytes);
  }

  void add(ByteView key, ByteView value) {
    rows_.push_back({bytes_.size(), key.size(), value.size()});
    bytes_.append(key).append(value);
  }

  void clear() {
    rows_.clear();
    bytes_.clear();
  }

  Result<> show(FunctionRef<Result<>(ByteView key, ByteView value)> visit) const {
    for (const RowPlace& row : rows_) TRY(visit(key_of(row), value_of(row)));
    return {};
  }

  ByteView first_key() const { return key_of(rows_.front()); }
  ByteView last_key() const { return key_of(rows_.back()); }

 private:
  struct RowPlace {
    size_t at;
    size_t key_size;
    size_t value_size;
  };

  ByteView key_of(const RowPlace& row) const { return {&bytes_[row.at], row.key_size}; }
  ByteView value_of(const RowPlace& row) const {
    return {bytes_.data() + row.at + row.key_size, row.value_size};
  }

  Bytes bytes_;
  std::vector<RowPlace> rows_;
};

// Checks the key and size of a stored node or edge before it is decoded.
Result<> check_record_row(ByteView key, ByteView value, uint32_t shard,
                          std::string_view too_large) {
  if (key.size() != keys::kShardSize + Uuid16::kSize) {
    return fail(GraphError::malformed("graph record key length"));
  }
  if (load_be<uint32_t>(key.data()) != shard) {
    return fail(GraphError::malformed("graph record key shard mismatch"));
  }
  if (value.size() > kMaxRecordSize) return fail(GraphError::malformed(too_large));
  return {};
}

}  // namespace

Result<> ApplyBudget::charge(uint64_t rows, uint64_t bytes) {
  if (rows == 0) return {};
  rows_used_ = saturating_sum(rows_used_, rows);
  bytes_used_ = saturating_sum(bytes_used_, bytes);
  if (rows_used_ > max_rows_) return fail(GraphError::resource_limit("row-count"));
  if (bytes_used_ > max_bytes_) return fail(GraphError::resource_limit("byte-count"));
  return {};
}

Result<> ApplyBudget::check_writes(const rivize::Txn& txn) const {
  if (txn.size_of_writes() - exempt_writes_ <= max_writes_) return {};
  return fail(GraphError::resource_limit("write-size"));
}

Result<std::optional<ByteView>> find_budgeted(rivize::Txn& txn, rivize::ColumnFamily& family,
                                              ByteView key, ApplyBudget& budget) {
  const std::optional<ByteView> value = TRY(txn.find(family, key));
  if (value) TRY(budget.charge_row(key.size() + value->size()));
  return value;
}

Result<> require_empty_point(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView key,
                             std::string_view text_if_absent, ApplyBudget& budget) {
  const std::optional<ByteView> value = TRY(find_budgeted(txn, family, key, budget));
  if (!value) return fail(GraphError::malformed(text_if_absent));
  if (!value->empty()) return fail(GraphError::malformed("derived index value is not empty"));
  return {};
}

Result<> scan_prefix_bounded(rivize::Txn& txn, rivize::ColumnFamily& family, ByteView prefix,
                             ApplyBudget& budget,
                             FunctionRef<Result<>(ByteView key, ByteView value)> visit) {
  const std::optional<Key> end = storage::prefix_end(prefix);
  const rivize::Bound upper = end ? rivize::Bound::excluded(*end) : rivize::Bound();
  Bytes last_key;
  Page page;
  for (bool exhausted = false; !exhausted;) {
    TRY(budget.check_writes(txn));
    {
      rivize::Iterator rows = txn.new_iterator_bounded(
          family,
          last_key.empty() ? rivize::Bound::included(prefix) : rivize::Bound::excluded(last_key),
          upper);
      rows.seek_to_first();
      page.clear();
      for (; rows.valid() && page.has_room_for(rows.key().size() + rows.value().size());
           rows.next()) {
        TRY(budget.charge_row(rows.key().size() + rows.value().size()));
        page.add(rows.key(), rows.value());
      }
      if (!rows.status()) return fail(GraphError::malformed("authorization iterator failure"));
      exhausted = !rows.valid();
    }
    if (page.empty()) break;
    if (page.first_key() <= last_key) {
      return fail(GraphError::malformed("authorization iterator escaped its lower bound"));
    }
    last_key = page.last_key();
    TRY(page.show(visit));
  }
  return {};
}

Result<pb::NodeRecord> decode_stored_node_at(ByteView key, ByteView value, uint32_t shard) {
  TRY(check_record_row(key, value, shard, "stored node exceeds maximum encoded size"));
  auto node = TRY(wire::decode<pb::NodeRecord>(value));
  const Uuid16 uuid = TRY(stored_uuid(node.uuid));
  TRY(stored_acl_tag(node.acl_tag));
  for (const uint32_t label : node.labels) TRY(stored_schema_id(label));
  if (uuid != keys::uuid_from_key(key)) {
    return fail(GraphError::malformed("g_node key/record mismatch"));
  }
  return node;
}

Result<pb::EdgeRecord> decode_stored_edge_at(ByteView key, ByteView value, uint32_t shard) {
  TRY(check_record_row(key, value, shard, "stored edge exceeds maximum encoded size"));
  auto edge = TRY(wire::decode<pb::EdgeRecord>(value));
  const Uuid16 uuid = TRY(stored_uuid(edge.edge_uuid));
  TRY(stored_edge_ends(edge));
  TRY(stored_acl_tag(edge.acl_tag));
  for (const Bytes& episode : edge.episodes) TRY(stored_uuid(episode));
  if (uuid != keys::uuid_from_key(key)) {
    return fail(GraphError::malformed("g_edge key/record mismatch"));
  }
  return edge;
}

Result<std::optional<pb::NodeRecord>> stored_node(rivize::Txn& txn, const Store& store,
                                                  uint32_t shard, const Uuid16& node) {
  const Key key = keys::node_key(shard, node);
  const auto row = TRY(txn.find(store[Cf::kGNode], key));
  if (!row) return std::nullopt;
  return decode_stored_node_at(key, *row, shard);
}

Result<std::optional<pb::EdgeRecord>> stored_edge(rivize::Txn& txn, const Store& store,
                                                  uint32_t shard, const Uuid16& edge) {
  const Key key = keys::edge_key(shard, edge);
  const auto row = TRY(txn.find(store[Cf::kGEdge], key));
  if (!row) return std::nullopt;
  return decode_stored_edge_at(key, *row, shard);
}

Result<std::optional<pb::NodeRecord>> node_record_budgeted(rivize::Txn& txn, const Store& store,
                                                           uint32_t shard, const Uuid16& node,
                                                           ApplyBudget& budget) {
  const Key key = keys::node_key(shard, node);
  const auto row = TRY(find_budgeted(txn, store[Cf::kGNode], key, budget));
  if (!row) return std::nullopt;
  return decode_stored_node_at(key, *row, shard);
}

Result<std::optional<pb::EdgeRecord>> edge_record_budgeted(rivize::Txn& txn, const Store& store,
                                                           uint32_t shard, const Uuid16& edge,
                                                           ApplyBudget& budget) {
  const Key key = keys::edge_key(shard, edge);
  const auto row = TRY(find_budgeted(txn, store[Cf::kGEdge], key, budget));
  if (!row) return std::nullopt;
  return decode_stored_edge_at(key, *row, shard);
}

Result<std::optional<keys::EdgeHistory>> edge_history_budgeted(rivize::Txn& txn, const Store& store,
                                                               uint32_t shard, const Uuid16& edge,
                                                               ApplyBudget& budget) {
  const auto row = TRY(
      find_budgeted(txn, store[Cf::kGEdgeIncidence], keys::edge_history_key(shard, edge), budget));
  if (!row) return std::nullopt;
  const auto history = keys::parse_edge_history_value(*row);
  if (!history) return fail(GraphError::malformed("edge history value"));
  return history;
}

}  // namespace kelbrant::graph
