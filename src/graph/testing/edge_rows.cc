#include "graph/testing/edge_rows.h"

#include <string_view>

#include "base/hash/blake3.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using storage::Role;

Result<> add_to_summary(rivize::Txn& txn, rivize::ColumnFamily& incidence, uint32_t shard,
                        const Uuid16& node, Role role, const Uuid16& edge) {
  const Key key = keys::endpoint_incidence_summary_key(shard, node);
  const std::optional<ByteView> row = TRY(txn.find(incidence, key));
  keys::EndpointSummary summary;
  if (row) summary = keys::parse_endpoint_incidence_summary_value(*row).value();

  const Blake3Digest digest = blake3(Key::of("kelbrant:endpoint-incidence:v1\0"sv, role, edge));
  ++summary.count;
  unsigned carry = 0;
  for (size_t i = digest.size(); i-- > 0; carry >>= 8) {
    summary.xor_digest[i] ^= digest[i];
    carry += summary.sum_digest[i] + digest[i];
    summary.sum_digest[i] = static_cast<uint8_t>(carry);
  }
  return txn.put(incidence, key, keys::endpoint_incidence_summary_value(summary));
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
  rivize::ColumnFamily& incidence = store[Cf::kGEdgeIncidence];
  TRY(txn.put(store[Cf::kGEdge], keys::edge_key(shard, edge), wire::encode(record)));
  TRY(txn.put(store[Cf::kXGroup],
              keys::group_key(shard, storage::group_digest(record.group_id),
                              storage::ElementKind::kEdge, keys::kAnyLabel, edge),
              {}));

  const keys::AdjacencyKeys adjacency = keys::out_in_keys(shard, ends, edge);
  for (const Role role : storage::kRoles) {
    if (!holds(roles, role)) continue;
    const Uuid16& node = ends.endpoint(role);
    TRY(role == Role::kSource ? txn.put(store[Cf::kGOut], adjacency.out, {})
                              : txn.put(store[Cf::kGIn], adjacency.in, {}));
    TRY(add_to_summary(txn, incidence, shard, node, role, edge));
    TRY(txn.put(incidence, keys::endpoint_incidence_key(shard, node, role, edge), {}));
  }
  return {};
}

}  // namespace kelbrant::graph
