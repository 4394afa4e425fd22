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
using storage::RoleSet;

struct RecordedEdge {
  EdgeEnds ends;
  bool target_is_remote = false;
};

// The edge by its record, if it has one.
Result<std::optional<RecordedEdge>> recorded_edge(const ShardView& at, const Uuid16& edge) {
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
  return RecordedEdge{{*src, static_cast<uint16_t>(record.etype), *dst},
                      record.dst_shard.value_or(at.shard) != at.shard};
}

// Rows without a value, which say something by being there.
bool is_marker(std::optional<ByteView> row) { return row && row->empty(); }

// Whether the record and the incidence rows of an edge agree with the adjacency row that lists it.
// The endpoint row is left out: those of a node lie together, so they are read in one go.
Result<bool> edge_agrees(const ShardView& at, const Uuid16& edge, Role role, const EdgeEnds& ends) {
  const auto record = TRY(recorded_edge(at, edge));
  if (!record || record->ends != ends) return false;

  const auto manifest_row =
      TRY(at.find(Cf::kGEdgeIncidence, keys::edge_incidence_key(at.shard, edge)));
  if (!manifest_row) return fail(upgrade_required(kNoManifest));
  const auto manifest = keys::parse_edge_incidence_value(*manifest_row);
  if (!manifest) return fail(malformed("edge incidence value"));
  if (manifest->ends != ends || !holds(manifest->roles, role)) return false;
  if (record->target_is_remote != (manifest->roles == RoleSet::kSource)) {
    return fail(malformed("edge/incidence local ownership mismatch"));
  }

  const auto history_row =
      TRY(at.find(Cf::kGEdgeIncidence, keys::edge_history_key(at.shard, edge)));
  if (!history_row) return false;
  const auto history = keys::parse_edge_history_value(*history_row);
  if (!history) return fail(malformed("edge history value"));
  if (*history != keys::EdgeHistory{storage::EdgeState::kActive, manifest->roles, ends}) {
    return false;
  }

  const Key derived = keys::derived_incidence_key(at.shard, edge, role, ends);
  if (!is_marker(TRY(at.find(Cf::kGEdgeIncidence, derived)))) return false;
  const Key witness = keys::edge_endpoint_incidence_key(at.shard, edge, role, ends.endpoint(role));
  return is_marker(TRY(at.find(Cf::kGEdgeIncidence, witness)));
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

// For each candidate, whether the node has an endpoint row for it.
Result<std::vector<bool>> find_endpoint_rows(const ShardView& at, const Uuid16& node, Role role,
                                             const std::vector<Neighbor>& candidates) {
  std::vector<size_t> by_edge(candidates.size());
  std::iota(by_edge.begin(), by_edge.end(), 0);
  std::ranges::sort(by_edge, {}, [&](size_t i) -> const Uuid16& { return candidates[i].edge; });

  AscendingLookup rows(at.txn, at.store[Cf::kGEdgeIncidence],
                       Key::of(keys::endpoint_incidence_prefix(at.shard, node).view(), role));
  std::vector<bool> found(candidates.size());
  for (const size_t i : by_edge) {
    const Key key = keys::endpoint_incidence_key(at.shard, node, role, candidates[i].edge);
    found[i] = is_marker(TRY(rows.find(key)));
  }
  return found;
}

Result<std::vector<Neighbor>> expand(const ShardView& at, const Uuid16& node, Role role,
                                     std::optional<uint16_t> etype, const Uuid16* other,
                                     const std::stop_token& caller) {
  const bool outbound = role == Role::kSource;
  rivize::ColumnFamily& family = at.store[adjacency_family(role)];
  std::vector<Neighbor> neighbors =
      TRY(other ? candidates_between(at.txn, family, at.shard, node, etype, *other)
                : candidates_of(at.txn, family, at.shard, node, etype));
  if (neighbors.empty()) return neighbors;
  const std::vector<bool> has_endpoint_row = TRY(find_endpoint_rows(at, node, role, neighbors));

  size_t kept = 0;
  for (size_t i = 0; i < neighbors.size(); ++i) {
    const Neighbor candidate = neighbors[i];
    if (caller.stop_requested()) {
      return fail(Error(Error::kCancelled, "nobody waits for the edges"));
    }
    const EdgeEnds ends = outbound ? EdgeEnds{node, candidate.etype, candidate.other}
                                   : EdgeEnds{candidate.other, candidate.etype, node};
    // In this order, so that damage is reported even where the endpoint row is missing.
    if (TRY(edge_agrees(at, candidate.edge, role, ends)) && has_endpoint_row[i]) {
      neighbors[kept++] = candidate;
    }
  }
  neighbors.resize(kept);
  return neighbors;
}

}  // namespace

Result<bool> owns_edge(const ShardView& at, const Uuid16& edge) {
  const auto stored = TRY(recorded_edge(at, edge));
  if (!stored) return false;
  const Key listed = keys::adjacency_key(at.shard, Role::kSource, stored->ends, edge);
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
