#include "graph/adjacency.h"

#include <limits>
#include <utility>

#include "graph/records.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::Role;

// What the edge connects by its record, if it has one.
Result<std::optional<EdgeEnds>> stored_ends(const ShardView& at, const Uuid16& edge) {
  const auto row = TRY(at.find(Cf::kGEdge, keys::edge_key(at.shard, edge)));
  if (!row) return std::nullopt;
  if (row->size() > kMaxRecordSize) {
    return fail(malformed("stored edge exceeds maximum encoded size"));
  }
  const auto record = TRY(wire::decode<pb::EdgeEndsProjection>(*row));
  const std::optional<Uuid16> uuid = Uuid16::from_bytes(record.edge_uuid);
  const std::optional<Uuid16> src = Uuid16::from_bytes(record.src);
  const std::optional<Uuid16> dst = Uuid16::from_bytes(record.dst);
  if (!uuid) return fail(malformed("stored edge uuid is not 16 bytes"));
  if (!src) return fail(malformed("stored src uuid is not 16 bytes"));
  if (!dst) return fail(malformed("stored dst uuid is not 16 bytes"));
  if (!std::in_range<uint16_t>(record.etype)) {
    return fail(malformed("stored edge type exceeds u16"));
  }
  if (*uuid != edge) return fail(malformed("g_edge key/record mismatch"));
  return EdgeEnds{*src, static_cast<uint16_t>(record.etype), *dst};
}

// The neighbours according to the node's adjacency rows, not checked yet.
Result<std::vector<Neighbor>> candidates_of(rivize::Txn& txn, rivize::ColumnFamily& family,
                                            uint32_t shard, const Uuid16& node,
                                            std::optional<uint16_t> etype) {
  // Both directions have one layout.
  const Key prefix =
      etype ? keys::out_prefix_etype(shard, node, *etype) : keys::out_prefix(shard, node);
  std::vector<Neighbor> candidates;
  TRY(storage::scan_prefix(txn, family, prefix, [&](ByteView key, ByteView) {
    if (const auto row = keys::parse_out_key(key)) {
      candidates.push_back({row->other, row->edge, row->etype});
    }
  }));
  return candidates;
}

// The same for the edges to `other` alone, with one seek for each edge type of the node.
Result<std::vector<Neighbor>> candidates_between(rivize::Txn& txn, rivize::ColumnFamily& family,
                                                 uint32_t shard, const Uuid16& node,
                                                 std::optional<uint16_t> etype,
                                                 const Uuid16& other) {
  const Key prefix =
      etype ? keys::out_prefix_etype(shard, node, *etype) : keys::out_prefix(shard, node);
  std::vector<Neighbor> candidates;
  rivize::Iterator rows = storage::key_iterator(txn, family, prefix);
  rows.seek(Key::of(shard, node, etype.value_or(0), other));
  while (rows.valid()) {
    const auto row = keys::parse_out_key(rows.key());
    if (!row) {
      rows.next();
    } else if (row->other == other) {
      candidates.push_back({row->other, row->edge, row->etype});
      rows.next();
    } else if (row->other < other) {
      rows.seek(Key::of(shard, node, row->etype, other));
    } else if (row->etype < std::numeric_limits<uint16_t>::max()) {
      rows.seek(Key::of(shard, node, static_cast<uint16_t>(row->etype + 1), other));
    } else {
      break;
    }
  }
  TRY(rows.status());
  return candidates;
}

Result<std::vector<Neighbor>> expand(const ShardView& at, const Uuid16& node, Role role,
                                     std::optional<uint16_t> etype, const Uuid16* other,
                                     const std::stop_token& caller) {
  const bool outbound = role == Role::kSource;
  rivize::ColumnFamily& family = at.store[adjacency_family(role)];
  std::vector<Neighbor> neighbors =
      TRY(other ? candidates_between(at.txn, family, at.shard, node, etype, *other)
                : candidates_of(at.txn, family, at.shard, node, etype));
  size_t kept = 0;
  for (const Neighbor candidate : neighbors) {
    if (caller.stop_requested()) {
      return fail(Error(Error::kCancelled, "nobody waits for the edges"));
    }
    const EdgeEnds ends = outbound ? EdgeEnds{node, candidate.etype, candidate.other}
                                   : EdgeEnds{candidate.other, candidate.etype, node};
    if (TRY(stored_ends(at, candidate.edge)) == ends) neighbors[kept++] = candidate;
  }
  neighbors.resize(kept);
  return neighbors;
}

}  // namespace

Result<bool> owns_edge(const ShardView& at, const Uuid16& edge) {
  const auto ends = TRY(stored_ends(at, edge));
  if (!ends) return false;
  const Key listed = keys::adjacency_key(at.shard, Role::kSource, *ends, edge);
  return TRY(at.find(adjacency_family(Role::kSource), listed)).has_value();
}

Result<std::vector<Neighbor>> expand_out(const ShardView& at, const Uuid16& node,
                                         std::optional<uint16_t> etype,
                                         const std::stop_token& caller) {
  return expand(at, node, Role::kSource, etype, nullptr, caller);
}

Result<std::vector<Neighbor>> expand_in(const ShardView& at, const Uuid16& node,
                                        std::optional<uint16_t> etype,
                                        const std::stop_token& caller) {
  return expand(at, node, Role::kTarget, etype, nullptr, caller);
}

Result<std::vector<Neighbor>> expand_out_to(const ShardView& at, const Uuid16& node,
                                            const Uuid16& other, std::optional<uint16_t> etype,
                                            const std::stop_token& caller) {
  return expand(at, node, Role::kSource, etype, &other, caller);
}

Result<std::vector<Neighbor>> expand_in_from(const ShardView& at, const Uuid16& node,
                                             const Uuid16& other, std::optional<uint16_t> etype,
                                             const std::stop_token& caller) {
  return expand(at, node, Role::kTarget, etype, &other, caller);
}

}  // namespace kelbrant::graph
