#include "graph/testing/edge_rows.h"

#include "graph/apply/edges/incidence.h"
#include "wire/codec.h"

namespace kelbrant::graph {

pb::EdgeRecord edge_record(const Uuid16& edge, const storage::EdgeEnds& ends) {
  return {.edge_uuid = edge.to_bytes(),
          .etype = ends.etype,
          .src = ends.src.to_bytes(),
          .dst = ends.dst.to_bytes()};
}

Result<> put_edge_rows(const ShardView& at, const pb::EdgeRecord& record, storage::RoleSet roles) {
  const Uuid16 edge = Uuid16::from_bytes(record.edge_uuid).value();
  const storage::EdgeEnds ends{Uuid16::from_bytes(record.src).value(),
                               static_cast<uint16_t>(record.etype),
                               Uuid16::from_bytes(record.dst).value()};
  TRY(at.txn.put(at.store[Cf::kGEdge], keys::edge_key(at.shard, edge), wire::encode(record)));
  TRY(at.txn.put(at.store[Cf::kXGroup],
                 keys::group_key(at.shard, storage::group_digest(record.group_id),
                                 storage::ElementKind::kEdge, keys::kAnyLabel, edge),
                 {}));
  ApplyContext batch{at, pb::WriteOrigin::kNormal, 1};
  TRY(put_edge_sides(batch, edge, {roles, ends}));
  return {};
}

}  // namespace kelbrant::graph
