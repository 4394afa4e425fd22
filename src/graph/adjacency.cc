#include "graph/adjacency.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <utility>

#include "graph/ascending_lookup.h"
#include "graph/records.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::Role;

// Marker rows only have to exist; their value is empty.
bool is_marker(std::optional<ByteView> row) { return row && row->empty(); }

Result<EdgeEnds> parse_stored_ends(ByteView row, const Uuid16& edge) {
  if (row.size() > kMaxRecordSize) {
    return fail(malformed("stored edge exceeds maximum encoded size"));
  }
  const auto record = TRY(wire::decode<pb::EdgeEndsProjection>(row));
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

// Whether the edge's record agrees with an adjacency row.
Result<bool> record_agrees(rivize::Txn& txn, const Store& store, uint32_t shard, const Uuid16& edge,
                           const EdgeEnds& ends) {
  const auto row = TRY(txn.find(store[Cf::kGEdge], keys::edge_key(shard, edge)));
  return row && TRY(parse_stored_ends(*row, edge)) == ends;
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

// For each candidate, whether it has its endpoint row. The node's rows are ordered by edge, so one
// cursor serves them all, and seeks where a few edges are picked from a node with very many.
Result<std::vector<bool>> find_endpoint_rows(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& node, Role role,
                                             const std::vector<Neighbor>& candidates) {
  std::vector<size_t> by_edge(candidates.size());
  std::iota(by_edge.begin(), by_edge.end(), 0);
  std::ranges::sort(by_edge, {}, [&](size_t i) -> const Uuid16& { return candidates[i].edge; });

  AscendingLookup rows(txn, store[Cf::kGEdgeIncidence],
                       Key::of(keys::endpoint_incidence_prefix(shard, node).view(), role));
  std::vector<bool> found(candidates.size());
  for (const size_t i : by_edge) {
    const Key key = keys::endpoint_incidence_key(shard, node, role, candidates[i].edge);
    found[i] = is_marker(TRY(rows.find(key)));
  }
  return found;
}

Result<std::vector<Neighbor>> expand(rivize::Txn& txn, const Store& store, uint32_t shard,
                                     const Uuid16& node, Role role, std::optional<uint16_t> etype,
                                     const Uuid16* other, const std::stop_token& caller) {
  const bool outbound = role == Role::kSource;
  rivize::ColumnFamily& family = store[outbound ? Cf::kGOut : Cf::kGIn];
  std::vector<Neighbor> neighbors =
      TRY(other ? candidates_between(txn, family, shard, node, etype, *other)
                : candidates_of(txn, family, shard, node, etype));
  if (neighbors.empty()) return neighbors;
  const std::vector<bool> has_endpoint_row =
      TRY(find_endpoint_rows(txn, store, shard, node, role, neighbors));

  size_t kept = 0;
  for (size_t i = 0; i < neighbors.size(); ++i) {
    if (caller.stop_requested()) {
      return fail(Error(Error::kCancelled, "nobody waits for the edges"));
    }
    const Neighbor candidate = neighbors[i];
    const EdgeEnds ends = outbound ? EdgeEnds{node, candidate.etype, candidate.other}
                                   : EdgeEnds{candidate.other, candidate.etype, node};
    // The record comes first, to report damage even if the endpoint row is missing.
    if (TRY(record_agrees(txn, store, shard, candidate.edge, ends)) && has_endpoint_row[i]) {
      neighbors[kept++] = candidate;
    }
  }
  neighbors.resize(kept);
  return neighbors;
}

}  // namespace

Result<std::vector<Neighbor>> expand_out(rivize::Txn& txn, const Store& store, uint32_t shard,
                                         const Uuid16& node, std::optional<uint16_t> etype,
                                         const std::stop_token& caller) {
  return expand(txn, store, shard, node, Role::kSource, etype, nullptr, caller);
}

Result<std::vector<Neighbor>> expand_in(rivize::Txn& txn, const Store& store, uint32_t shard,
                                        const Uuid16& node, std::optional<uint16_t> etype,
                                        const std::stop_token& caller) {
  return expand(txn, store, shard, node, Role::kTarget, etype, nullptr, caller);
}

Result<std::vector<Neighbor>> expand_out_to(rivize::Txn& txn, const Store& store, uint32_t shard,
                                            const Uuid16& node, const Uuid16& other,
                                            std::optional<uint16_t> etype,
                                            const std::stop_token& caller) {
  return expand(txn, store, shard, node, Role::kSource, etype, &other, caller);
}

Result<std::vector<Neighbor>> expand_in_from(rivize::Txn& txn, const Store& store, uint32_t shard,
                                             const Uuid16& node, const Uuid16& other,
                                             std::optional<uint16_t> etype,
                                             const std::stop_token& caller) {
  return expand(txn, store, shard, node, Role::kTarget, etype, &other, caller);
}

}  // namespace kelbrant::graph
