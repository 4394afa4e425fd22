#include "graph/testing/edge_rows.h"

#include "base/hash/hash.h"
#include "graph/adjacency.h"

namespace kelbrant::graph {
namespace {

Result<> add_to_summary(rivize::Txn& txn, const Store& store, uint32_t shard, const Uuid16& node,
                        storage::Role role, const Uuid16& edge) {
  rivize::ColumnFamily& summaries = store[Cf::kGEdgeIncidence];
  const Key key = keys::incidence_key(shard, node);
  const std::optional<ByteView> row = TRY(txn.find(summaries, key));
  keys::IncidenceSummary summary;
  if (row) summary = keys::parse_incidence_value(*row).value();
  ++summary.count;
  summary.hashes += xxh3(Key::of(role, edge));
  return txn.put(summaries, key, keys::incidence_value(summary));
}

}  // namespace

pb::EdgeRecord edge_record(const Uuid16& edge, const storage::EdgeEnds& ends) {
  return {.edge_uuid = edge.to_bytes(),
          .etype = ends.etype,
          .src = ends.src.to_bytes(),
          .dst = ends.dst.to_bytes()};
}

Result<> put_edge_rows(rivize::Txn& txn, const Store& store, uint32_t shard,
                       const pb::EdgeRecord& record, storage::RoleSet roles) {
  const Uuid16 edge = Uuid16::from_bytes(record.edge_uuid).value();
  const storage::EdgeEnds ends{Uuid16::from_bytes(record.src).value(),
                               static_cast<uint16_t>(record.etype),
                               Uuid16::from_bytes(record.dst).value()};
  TRY(txn.put(store[Cf::kGEdge], keys::edge_key(shard, edge), wire::encode(record)));
  TRY(txn.put(store[Cf::kXGroup],
              keys::group_key(shard, storage::group_digest(record.group_id),
                              storage::ElementKind::kEdge, keys::kAnyLabel, edge),
              {}));

  for (const storage::Role role : storage::kRoles) {
    if (!holds(roles, role)) continue;
    TRY(txn.put(store[adjacency_family(role)], keys::adjacency_key(shard, role, ends, edge), {}));
    TRY(add_to_summary(txn, store, shard, ends.endpoint(role), role, edge));
  }
  return {};
}

}  // namespace kelbrant::graph
