#include "graph/apply/edges/incidence.h"

#include "graph/apply/elements.h"
#include "graph/apply/testing/open_batch.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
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
  const Key endpoint = keys::endpoint_incidence_key(kShard, kBob, Role::kTarget, kEdge);
  constexpr std::string_view kDisagree = "edge's adjacency and endpoint rows disagree";
  const Damage cases[] = {
      {incidence, endpoint, {}, kDisagree},
      {Cf::kGOut, adjacency.out, {}, kDisagree},
      {Cf::kGIn, adjacency.in, {}, kDisagree},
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
  edge.dst_shard = kShard + 1;
  EXPECT_EQ(error_of(check), "malformed data: edge/incidence local ownership mismatch");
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
}

}  // namespace
}  // namespace kelbrant::graph
