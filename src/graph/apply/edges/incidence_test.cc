#include "graph/apply/edges/incidence.h"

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

class Incidence : public ShardTest {
 protected:
  template <typename... Arguments>
  auto in_batch(const auto& read, const Arguments&... arguments) const {
    OpenBatch batch(*store, kShard);
    return read(batch.ctx, arguments...);
  }
};

TEST_F(Incidence, TheSidesOfAnEdgeMustFitItsRecord) {
  const EdgeEnds ends{kAda, 1, kBob};
  pb::EdgeRecord edge = edge_record(kEdge, ends);
  put_edge(edge);
  EXPECT_EQ(must(in_batch(stored_edge_sides, edge)), (EdgeSides{RoleSet::kBoth, ends}));

  const std::string disagree = "malformed data: edge's record and adjacency rows disagree";
  edge.dst_shard = kShard + 1;
  EXPECT_EQ(error_text(in_batch(stored_edge_sides, edge)), disagree);
  edge.dst_shard.reset();
  store.remove(Cf::kGIn, keys::adjacency_key(kShard, Role::kTarget, ends, kEdge));
  EXPECT_EQ(error_text(in_batch(stored_edge_sides, edge)), disagree);
}

TEST_F(Incidence, ANodesEdgesAreExactlyThoseOfItsSummary) {
  std::vector<Uuid16> edges;
  for (uint64_t i = 0; i < 300; ++i) {
    edges.push_back(numbered_uuid(i));
    put_edge(edge_record(edges.back(), {kAda, 1, i % 7 == 0 ? kAda : kBob}));
  }
  EXPECT_EQ(must(in_batch(incident_edges, kAda)), edges);

  const std::string disagree =
      "malformed data: a node's adjacency rows disagree with the summary of them";
  const Key row = keys::adjacency_key(kShard, Role::kSource, {kAda, 1, kBob}, edges.back());
  store.remove(Cf::kGOut, row);
  EXPECT_EQ(error_text(in_batch(incident_edges, kAda)), disagree);
  store.put(Cf::kGOut, row);
  store.remove(Cf::kGEdgeIncidence, keys::incidence_key(kShard, kAda));
  EXPECT_EQ(error_text(in_batch(incident_edges, kAda)), disagree);
  store.put(Cf::kGEdgeIncidence, keys::incidence_key(kShard, kAda), "x");
  EXPECT_EQ(error_text(in_batch(incident_edges, kAda)), "malformed data: incidence summary");
}

}  // namespace
}  // namespace kelbrant::graph
