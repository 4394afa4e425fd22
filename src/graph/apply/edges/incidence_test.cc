#include "graph/apply/edges/incidence.h"

#include "graph/apply/elements.h"
#include "graph/apply/testing/open_batch.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::EdgeState;
using storage::Role;
using storage::RoleSet;

const Uuid16 kAda = filled_uuid(0xa1);
const Uuid16 kBob = filled_uuid(0xb1);
const Uuid16 kEdge = filled_uuid(0xee);
const EdgeEnds kEnds{kAda, 1, kBob};

// A row that disagrees with the edge's other rows, and the error that it causes.
struct Damage {
  Cf family;
  Key key;
  std::optional<Bytes> value;  // none if the row is gone
  std::string_view text;
};

class Incidence : public ShardTest {
 protected:
  void inflict(const Damage& damage) const {
    damage.value ? store.put(damage.family, damage.key, *damage.value)
                 : store.remove(damage.family, damage.key);
  }

  template <typename Check>
  std::string error_of(Check check) const {
    OpenBatch batch(*store, kShard);
    return error_text(check(batch.ctx));
  }

  pb::EdgeRecord edge = [] {
    pb::EdgeRecord record = edge_record(kEdge, kEnds);
    record.acl_tag = AclTag::group_for("g").to_bytes();
    return record;
  }();
};

TEST_F(Incidence, AnyRowThatDisagreesWithTheEdgeIsNoticed) {
  put_edge(edge);
  const Cf incidence = Cf::kGEdgeIncidence;
  const keys::AdjacencyKeys adjacency = keys::out_in_keys(kShard, kEnds, kEdge);
  const Key history = keys::edge_history_key(kShard, kEdge);
  const auto history_of = [](EdgeState state, RoleSet roles, const EdgeEnds& ends) {
    return keys::edge_history_value({state, roles, ends}).to_bytes();
  };
  const Damage cases[] = {
      {incidence, history, {}, "active edge is missing lifecycle history"},
      {incidence, history, "x", "edge history value"},
      {incidence, history, history_of(EdgeState::kTombstoned, RoleSet::kBoth, kEnds),
       "active edge lifecycle history mismatch"},
      {incidence, history, history_of(EdgeState::kActive, RoleSet::kBoth, {kAda, 2, kBob}),
       "active edge lifecycle history mismatch"},
      {incidence, history, history_of(EdgeState::kActive, RoleSet::kSource, kEnds),
       "edge/incidence local ownership mismatch"},
      {incidence,
       keys::endpoint_incidence_key(kShard, kBob, Role::kTarget, kEdge),
       {},
       "edge is missing endpoint incidence"},
      {Cf::kGOut, adjacency.out, {}, "g_edge is missing its exact g_out row"},
      {Cf::kGIn, adjacency.in, {}, "g_edge is missing its exact g_in row"},
      {Cf::kGIn, adjacency.in, "x", "derived index value is not empty"},
  };
  const auto check = [&](ApplyContext& ctx) { return stored_edge_sides(ctx, edge); };
  for (const Damage& damage : cases) {
    const std::optional<Bytes> healthy = store.get(damage.family, damage.key);
    inflict(damage);
    EXPECT_EQ(error_of(check), "malformed data: " + std::string(damage.text));
    inflict({damage.family, damage.key, healthy, ""});
    EXPECT_EQ(error_of(check), kNoError);
  }
}

TEST_F(Incidence, AnEdgeWithoutARecordMustHaveBeenDeleted) {
  const auto check = [](ApplyContext& ctx) { return check_missing_edge(ctx, kEdge); };
  EXPECT_EQ(error_of(check), kNoError);
  put_edge(edge);
  store.remove(Cf::kGEdge, keys::edge_key(kShard, kEdge));
  EXPECT_EQ(error_of(check), "malformed data: active edge history has no edge record");
  store.put(Cf::kGEdgeIncidence, keys::edge_history_key(kShard, kEdge),
            keys::edge_history_value({EdgeState::kTombstoned, RoleSet::kBoth, kEnds}).view());
  EXPECT_EQ(error_of(check), kNoError);
}

TEST_F(Incidence, ANodesEdgesAreExactlyThoseOfItsSummary) {
  std::vector<Uuid16> edges;
  for (uint64_t i = 0; i < 300; ++i) {
    edges.push_back(numbered_uuid(i));
    put_edge(edge_record(edges.back(), {kAda, 1, i % 7 == 0 ? kAda : kBob}));
  }
  const auto list = [](ApplyContext& ctx) { return incident_edges(ctx, kAda); };
  OpenBatch batch(*store, kShard);
  EXPECT_EQ(must(list(batch.ctx)), edges);

  const Key row = keys::endpoint_incidence_key(kShard, kAda, Role::kSource, numbered_uuid(299));
  const Key summary = keys::endpoint_incidence_summary_key(kShard, kAda);
  store.remove(Cf::kGEdgeIncidence, row);
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence summary mismatch");
  store.put(Cf::kGEdgeIncidence, row, "x");
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence value is not empty");
  store.put(Cf::kGEdgeIncidence, row);
  store.put(Cf::kGEdgeIncidence, summary, Bytes(72, '\0'));
  EXPECT_EQ(error_of(list), "malformed data: zero endpoint incidence summary must be absent");
  store.remove(Cf::kGEdgeIncidence, summary);
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence summary is missing");

  // Too many to delete in one batch, so none is read.
  const keys::EndpointSummary busy{.count = 1'000'000};
  store.put(Cf::kGEdgeIncidence, summary, keys::endpoint_incidence_summary_value(busy).view());
  EXPECT_EQ(error_of(list), GraphError::too_large_write().message());
}

}  // namespace
}  // namespace kelbrant::graph
