#include "graph/apply/edges/incidence.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <string_view>

#include "base/hash/blake3.h"
#include "graph/adjacency.h"
#include "graph/apply/checks.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using keys::EdgeHistory;
using keys::EndpointSummary;
using storage::EdgeState;
using storage::kRoles;
using storage::Role;
using storage::RoleSet;

Result<std::optional<ByteView>> find(ApplyContext& ctx, Cf family, const Key& key) {
  const std::optional<ByteView> row = TRY(ctx.find(family, key));
  if (row) TRY(ctx.scans.charge(key.size() + row->size()));
  return row;
}

// Shows the rows of a prefix. A failure of the disk says where it was met.
Result<> scan(ApplyContext& ctx, Cf family, ByteView prefix,
              FunctionRef<Result<>(ByteView key, ByteView value)> visit) {
  rivize::Iterator rows = storage::prefix_iterator(ctx.txn, ctx.store[family], prefix);
  for (rows.seek_to_first(); rows.valid(); rows.next()) {
    TRY(ctx.scans.charge(rows.key().size() + rows.value().size()));
    TRY(visit(rows.key(), rows.value()));
  }
  if (const auto read = rows.status(); !read) {
    return fail(Error(read.error()).within("authorization iterator failure"));
  }
  return {};
}

Result<> write(ApplyContext& ctx, Cf family, const Key& key, std::optional<ByteView> value) {
  const uint64_t before = ctx.txn.size_of_writes();
  rivize::ColumnFamily& rows = ctx.store[family];
  TRY(value ? ctx.txn.put(rows, key, *value) : ctx.txn.remove(rows, key));
  if (!ctx.has_merge || family == Cf::kGOut || family == Cf::kGIn) return {};
  ctx.uncounted_writes += ctx.txn.size_of_writes() - before;
  return {};
}

// What is wrong with a row of an edge.
struct RowTexts {
  std::string_view missing;
  std::string_view differs;
  std::string_view left_behind = {};  // by a deleted edge; empty if nobody minds
  std::string_view elsewhere = {};    // it is there, but for other nodes
  std::string_view bad_key = {};      // or under a key of no known form
};
constexpr RowTexts kManifest{
    kNoManifest,
    "edge/incidence tuple mismatch",
    "tombstoned edge retains incidence manifest",
};
constexpr RowTexts kEndpoint{
    "edge is missing endpoint incidence",
    "derived index value is not empty",
    "tombstoned edge retains endpoint incidence",
};
constexpr RowTexts kDerived{
    "edge is missing derived incidence inventory",
    "derived incidence value is not empty",
    "tombstoned edge retains incidence authority",
    "edge/derived incidence tuple mismatch",
    "derived incidence key",
};
constexpr RowTexts kWitness{
    "edge is missing endpoint reverse witness",
    "edge endpoint witness value is not empty",
    "tombstoned edge retains incidence authority",
    "unexpected edge endpoint witness row",
    "edge endpoint witness key",
};
constexpr RowTexts kHistory{
    "active edge is missing lifecycle history",
    "active edge lifecycle history mismatch",
};
constexpr RowTexts kOut{"g_edge is missing its exact g_out row",
                        "derived index value is not empty"};
constexpr RowTexts kIn{"g_edge is missing its exact g_in row", "derived index value is not empty"};

// Shows every row that a stored edge has beside its record.
template <typename Visit>
Result<> for_each_row(uint32_t shard, const Uuid16& edge, const EdgeSides& sides, Visit visit) {
  constexpr Cf kIncidence = Cf::kGEdgeIncidence;
  const auto& [roles, ends] = sides;
  TRY(visit(kIncidence, keys::edge_incidence_key(shard, edge), keys::edge_incidence_value(sides),
            kManifest));
  for (const Role role : kRoles) {
    if (!holds(roles, role)) continue;
    const Uuid16& node = ends.endpoint(role);
    TRY(visit(kIncidence, keys::endpoint_incidence_key(shard, node, role, edge), {}, kEndpoint));
    TRY(visit(kIncidence, keys::derived_incidence_key(shard, edge, role, ends), {}, kDerived));
    TRY(visit(kIncidence, keys::edge_endpoint_incidence_key(shard, edge, role, node), {},
              kWitness));
    TRY(visit(adjacency_family(role), keys::adjacency_key(shard, role, ends, edge), {},
              role == Role::kSource ? kOut : kIn));
  }
  return visit(kIncidence, keys::edge_history_key(shard, edge),
               keys::edge_history_value({EdgeState::kActive, roles, ends}), kHistory);
}

Result<std::optional<EdgeHistory>> history_of(ApplyContext& ctx, const Uuid16& edge) {
  const auto row = TRY(find(ctx, Cf::kGEdgeIncidence, keys::edge_history_key(ctx.shard, edge)));
  if (!row) return std::nullopt;
  const auto history = keys::parse_edge_history_value(*row);
  if (!history) return fail(malformed("edge history value"));
  return history;
}

// The sum is that of 256-bit big-endian numbers, modulo 2^256.
void change_digests(EndpointSummary& summary, const Blake3Digest& digest, int sign) {
  int carry = 0;
  for (size_t i = digest.size(); i-- > 0; carry >>= 8) {
    summary.xor_digest[i] ^= digest[i];
    carry += summary.sum_digest[i] + sign * digest[i];
    summary.sum_digest[i] = static_cast<uint8_t>(carry);
  }
}

// What an endpoint row adds to the summary of its node.
Blake3Digest digest_of(Role role, const Uuid16& edge) {
  return blake3(Key::of("kelbrant:endpoint-incidence:v1\0"sv, role, edge));
}

Result<> add_to_endpoint_summary(EndpointSummary& summary, Role role, const Uuid16& edge) {
  if (summary.count == std::numeric_limits<uint64_t>::max()) {
    return fail(resource_limit("endpoint incidence count"));
  }
  ++summary.count;
  change_digests(summary, digest_of(role, edge), +1);
  return {};
}

Result<> remove_from_endpoint_summary(EndpointSummary& summary, Role role, const Uuid16& edge) {
  if (summary.count == 0) return fail(malformed("endpoint incidence summary is missing"));
  --summary.count;
  change_digests(summary, digest_of(role, edge), -1);
  return {};
}

// Nothing for a node without edges.
Result<std::optional<EndpointSummary>> endpoint_summary(ApplyContext& ctx, const Uuid16& node) {
  const auto row =
      TRY(find(ctx, Cf::kGEdgeIncidence, keys::endpoint_incidence_summary_key(ctx.shard, node)));
  if (!row) return std::nullopt;
  const auto summary = keys::parse_endpoint_incidence_summary_value(*row);
  if (!summary) return fail(malformed("endpoint incidence summary value"));
  if (summary->count == 0) {
    return fail(malformed("zero endpoint incidence summary must be absent"));
  }
  return summary;
}

// Returns how many of the edge's nodes had no edge before.
Result<int> update_endpoint_summaries(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides,
                                      Result<> (*change)(EndpointSummary&, Role, const Uuid16&)) {
  int newly_connected = 0;
  for (const Role role : kRoles) {
    if (!holds(sides.roles, role)) continue;
    const Uuid16& node = sides.ends.endpoint(role);
    EndpointSummary summary = TRY(endpoint_summary(ctx, node)).value_or(EndpointSummary());
    newly_connected += summary.count == 0;
    TRY(change(summary, role, edge));
    const Key key = keys::endpoint_incidence_summary_key(ctx.shard, node);
    if (summary.count > 0) {
      TRY(write(ctx, Cf::kGEdgeIncidence, key,
                keys::endpoint_incidence_summary_value(summary).view()));
    } else if (summary == EndpointSummary()) {
      TRY(write(ctx, Cf::kGEdgeIncidence, key, std::nullopt));
    } else {
      return fail(malformed("endpoint incidence summary accumulator mismatch"));
    }
  }
  return newly_connected;
}

// What is wrong if the row is absent.
Result<std::string_view> text_of_absence(ApplyContext& ctx, const Key& key, const RowTexts& texts) {
  if (texts.elsewhere.empty()) return texts.missing;
  // An edge has one such row for each role. The nodes stand behind the role.
  const ByteView role = key.view().substr(0, keys::derived_incidence_prefix(0, {}).size() + 1);
  std::string_view text = texts.missing;
  TRY(scan(ctx, Cf::kGEdgeIncidence, role, [&](ByteView found, ByteView) -> Result<> {
    const bool is_known =
        keys::parse_derived_incidence_key(found) || keys::parse_edge_endpoint_incidence_key(found);
    text = is_known ? texts.elsewhere : texts.bad_key;
    return {};
  }));
  return text;
}

}  // namespace

Result<int> put_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  TRY(for_each_row(ctx.shard, edge, sides,
                   [&](Cf family, const Key& key, ByteView value, const RowTexts&) {
                     return write(ctx, family, key, value);
                   }));
  return update_endpoint_summaries(ctx, edge, sides, add_to_endpoint_summary);
}

Result<> delete_edge_sides(ApplyContext& ctx, const Uuid16& edge, const EdgeSides& sides) {
  TRY(for_each_row(ctx.shard, edge, sides,
                   [&](Cf family, const Key& key, ByteView, const RowTexts&) {
                     return write(ctx, family, key, std::nullopt);
                   }));
  TRY(update_endpoint_summaries(ctx, edge, sides, remove_from_endpoint_summary));
  return {};
}

Result<EdgeSides> stored_edge_sides(ApplyContext& ctx, const pb::EdgeRecord& record) {
  const Uuid16 edge = TRY(stored_uuid(record.edge_uuid));
  const auto manifest =
      TRY(find(ctx, Cf::kGEdgeIncidence, keys::edge_incidence_key(ctx.shard, edge)));
  if (!manifest) return fail(upgrade_required(kManifest.missing));
  const std::optional<EdgeSides> sides = keys::parse_edge_incidence_value(*manifest);
  if (!sides) return fail(malformed("edge incidence value"));
  if (sides->ends != TRY(stored_edge_ends(record))) return fail(malformed(kManifest.differs));
  const bool target_is_remote = record.dst_shard.value_or(ctx.shard) != ctx.shard;
  if (!may_list(sides->roles, target_is_remote)) {
    return fail(malformed("edge/incidence local ownership mismatch"));
  }
  TRY(for_each_row(
      ctx.shard, edge, *sides,
      [&](Cf family, const Key& key, ByteView value, const RowTexts& texts) -> Result<> {
        if (&texts == &kManifest) return {};
        const auto row = TRY(find(ctx, family, key));
        if (!row) return fail(malformed(TRY(text_of_absence(ctx, key, texts))));
        return *row == value ? Result<>() : fail(malformed(texts.differs));
      }));
  return *sides;
}

Result<> check_missing_edge(ApplyContext& ctx, const Uuid16& edge, const EdgeSides* expected) {
  const auto has = [&](const Key& key) -> Result<bool> {
    return TRY(find(ctx, Cf::kGEdgeIncidence, key)).has_value();
  };
  // How many of the sides have an endpoint row.
  const auto count_endpoint_rows = [&](const EdgeSides& sides) -> Result<int> {
    int count = 0;
    for (const Role role : kRoles) {
      const Uuid16& node = sides.ends.endpoint(role);
      count += holds(sides.roles, role) &&
               TRY(has(keys::endpoint_incidence_key(ctx.shard, node, role, edge)));
    }
    return count;
  };

  const auto history = TRY(history_of(ctx, edge));
  if (history) {
    const EdgeSides sides{history->roles, history->ends};
    if (history->state == EdgeState::kActive) {
      const int sides_held = sides.roles == RoleSet::kBoth ? 2 : 1;
      return fail(malformed(TRY(count_endpoint_rows(sides)) == sides_held
                                ? "active edge history has no edge record"
                                : "active edge history is missing endpoint incidence"));
    }
    TRY(for_each_row(ctx.shard, edge, sides,
                     [&](Cf family, const Key& key, ByteView, const RowTexts& texts) -> Result<> {
                       if (texts.left_behind.empty() || !TRY(find(ctx, family, key))) return {};
                       return fail(malformed(texts.left_behind));
                     }));
    if (expected && *expected == sides) return {};
  } else if (TRY(has(keys::edge_incidence_key(ctx.shard, edge)))) {
    return fail(malformed("edge incidence manifest has no edge record"));
  }
  if (expected) {
    // One that is counted already would be counted twice. The others are written as they are.
    if (TRY(count_endpoint_rows(*expected)) == 0) return {};
    return fail(malformed("endpoint incidence authority has no edge record"));
  }
  if (history) return {};
  for (const Key& prefix : {keys::derived_incidence_prefix(ctx.shard, edge),
                            keys::edge_endpoint_incidence_prefix(ctx.shard, edge)}) {
    TRY(scan(ctx, Cf::kGEdgeIncidence, prefix, [](ByteView, ByteView) -> Result<> {
      return fail(malformed("edge incidence authority has no edge record"));
    }));
  }
  return {};
}

Result<> put_deleted_history(ApplyContext& ctx, const pb::EdgeRecord& record,
                             const EdgeSides& sides) {
  const Uuid16 edge = TRY(stored_uuid(record.edge_uuid));
  TRY(write(ctx, Cf::kXGroup,
            keys::group_key(ctx.shard, storage::group_digest(record.group_id),
                            storage::ElementKind::kEdge, keys::kDeletedEdge, edge),
            ""));
  return write(ctx, Cf::kGEdgeIncidence, keys::edge_history_key(ctx.shard, edge),
               keys::edge_history_value({EdgeState::kTombstoned, sides.roles, sides.ends}).view());
}

Result<> wipe_deleted_history(ApplyContext& ctx, const Uuid16& edge) {
  const auto history = TRY(history_of(ctx, edge));
  if (!history || history->state == EdgeState::kActive) return {};
  if (TRY(ctx.find(Cf::kGEdge, keys::edge_key(ctx.shard, edge)))) {
    return fail(malformed("tombstoned edge history has an edge record"));
  }
  return write(ctx, Cf::kGEdgeIncidence, keys::edge_history_key(ctx.shard, edge), std::nullopt);
}

Result<bool> has_incident_edges(ApplyContext& ctx, const Uuid16& node) {
  const Key key = keys::endpoint_incidence_summary_key(ctx.shard, node);
  return TRY(ctx.find(Cf::kGEdgeIncidence, key)).has_value();
}

Result<uint64_t> count_incident_edges(const ShardView& at, const Uuid16& node) {
  const auto row =
      TRY(at.find(Cf::kGEdgeIncidence, keys::endpoint_incidence_summary_key(at.shard, node)));
  if (!row) return 0;
  const auto summary = keys::parse_endpoint_incidence_summary_value(*row);
  if (!summary) return fail(malformed("endpoint incidence summary value"));
  return summary->count;
}

Result<std::vector<Uuid16>> incident_edges(ApplyContext& ctx, const Uuid16& node) {
  std::vector<Uuid16> edges;
  EndpointSummary listed;
  for (const Role role : kRoles) {
    const auto list = [&](ByteView key, ByteView value) -> Result<> {
      if (!value.empty()) return fail(malformed("adjacency value is not empty"));
      const auto row = keys::parse_out_key(key);
      if (!row) return fail(malformed("adjacency key"));
      edges.push_back(row->edge);
      return add_to_endpoint_summary(listed, role, row->edge);
    };
    TRY(scan(ctx, adjacency_family(role), keys::out_prefix(ctx.shard, node), list));
  }
  const auto stored = TRY(endpoint_summary(ctx, node));
  if (!stored && listed.count > 0) return fail(malformed("endpoint incidence summary is missing"));
  if (stored && listed.count == 0) {
    return fail(malformed("zero endpoint incidence summary must be absent"));
  }
  if (stored && *stored != listed) return fail(malformed("endpoint incidence summary mismatch"));
  // A self-loop has a row for each role.
  std::ranges::sort(edges);
  edges.erase(std::ranges::unique(edges).begin(), edges.end());
  return edges;
}

Result<> scan_incident_edges(const ShardView& at, const Uuid16& node,
                             FunctionRef<Result<>(Role role, const Uuid16& edge)> visit) {
  return storage::scan_prefix(at.txn, at.store[Cf::kGEdgeIncidence],
                              keys::endpoint_incidence_prefix(at.shard, node),
                              [&](ByteView key, ByteView value) -> Result<> {
                                if (!value.empty())
                                  return fail(malformed("endpoint incidence value is not empty"));
                                const auto row = keys::parse_endpoint_incidence_key(key);
                                if (!row) return fail(malformed("endpoint incidence key"));
                                return visit(row->role, row->edge);
                              });
}

}  // namespace kelbrant::graph
