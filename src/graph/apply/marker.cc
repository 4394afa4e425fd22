#include "graph/apply/marker.h"

#include "graph/applied.h"
#include "graph/meta.h"
#include "wire/codec.h"

namespace kelbrant::graph {

using keys::meta_key;
using storage::MetaTag;

AppliedMarker AppliedMarker::of_entry(uint64_t index, uint64_t term) {
  return {index, wire::encode(pb::StoredLogId{.term = term, .index = index})};
}

Result<> write_applied_marker(const ShardView& at, const AppliedMarker& marker) {
  rivize::ColumnFamily& meta = at.store[Cf::kSMeta];
  TRY(write_meta_number(at, MetaTag::kAppliedIndex, marker.index));
  TRY(at.txn.put(meta, meta_key(at.shard, MetaTag::kAppliedLogId), marker.log_id));
  if (marker.membership) {
    TRY(at.txn.put(meta, meta_key(at.shard, MetaTag::kMembership), *marker.membership));
  }
  return {};
}

Result<> advance_applied_marker(const Store& store, uint32_t shard, const AppliedMarker& marker) {
  rivize::Txn txn = store.begin();
  TRY(write_applied_marker({txn, store, shard}, marker));
  TRY(txn.commit());
  return {};
}

Result<uint64_t> read_applied_index(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  return read_applied_index_in_txn({txn, store, shard});
}

Result<pb::StoredLogId> read_applied_log_id(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  const auto row = TRY(txn.find(store[Cf::kSMeta], meta_key(shard, MetaTag::kAppliedLogId)));
  auto id = TRY(wire::decode<pb::StoredLogId>(row.value_or("")));
  id.index = TRY(read_applied_index_in_txn({txn, store, shard}));
  return id;
}

Result<Bytes> read_membership(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  const auto row = TRY(txn.find(store[Cf::kSMeta], meta_key(shard, MetaTag::kMembership)));
  return Bytes(row.value_or(""));
}

}  // namespace kelbrant::graph
