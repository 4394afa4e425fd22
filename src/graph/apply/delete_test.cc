#include "graph/apply/testing/apply_fixture.h"

namespace kelbrant::graph {
namespace {

using testing::IsEmpty;

using Deletion = ApplyTest;

TEST_F(Deletion, OfAnEdgeLeavesItsDocid) {
  ASSERT_OK(apply({put_entity(kAda, "Ada"), put_entity(kBob, "Bob")}));
  const storage::ShardRows before = live_rows(*store);

  const Uuid16 uuid = filled_uuid(0xee);
  ASSERT_OK(apply({pb::Effect::put_edge(edge(uuid, kAda, kBob)), set_vector(uuid, 1)}));
  const pb::Effect deletion = pb::Effect::delete_edge({.edge_uuid = uuid.to_bytes()});
  ASSERT_OK(apply({deletion, deletion}));
  EXPECT_EQ(live_rows(*store), before);
  EXPECT_TRUE(store.get(Cf::kDDocid, keys::docid_key(kShard, uuid)));

  // The edge may be stored again, also between other nodes.
  ASSERT_OK(apply({pb::Effect::put_edge(edge(uuid, kBob, kBob)), deletion}));
  EXPECT_EQ(live_rows(*store), before);
}

TEST_F(Deletion, OfANodeWithItsEdgesRestoresItsNeighbours) {
  constexpr uint64_t kNeighbours = 300;
  std::vector<pb::Effect> neighbours;
  for (uint64_t i = 0; i < kNeighbours; ++i) {
    neighbours.push_back(put_entity(numbered_uuid(i), "neighbour"));
  }
  for (uint64_t i = 0; i < kNeighbours; i += 2) {
    neighbours.push_back(pb::Effect::put_edge(
        edge(numbered_uuid(1000 + i), numbered_uuid(i), numbered_uuid(i / 2))));
  }
  ASSERT_OK(apply(neighbours));
  const storage::ShardRows before = live_rows(*store);

  std::vector<pb::Effect> hub = {put_entity(kAda, "Ada"), set_vector(kAda, 0), set_vector(kAda, 1),
                                 set_vector(kAda, 2),
                                 pb::Effect::put_edge(edge(filled_uuid(0xee), kAda, kAda))};
  for (uint64_t i = 0; i < kNeighbours; ++i) {
    const Uuid16 neighbour = numbered_uuid(i);
    hub.push_back(pb::Effect::put_edge(i % 3 == 0
                                           ? edge(numbered_uuid(2000 + i), kAda, neighbour)
                                           : edge(numbered_uuid(2000 + i), neighbour, kAda)));
  }
  ASSERT_OK(apply(hub));

  const pb::Effect deletion = pb::Effect::delete_node({.uuid = kAda.to_bytes(), .detach = true});
  ASSERT_OK(apply({deletion, deletion}));
  EXPECT_EQ(live_rows(*store), before);
}

TEST_F(Deletion, OfANodeAloneLeavesItsEdges) {
  const Uuid16 uuid = filled_uuid(0xee);
  ASSERT_OK(apply({put_entity(kBob, "Bob"), put_entity(kAda, "Ada"),
                   pb::Effect::put_edge(edge(uuid, kAda, kBob))}));
  const storage::ShardRows before = live_rows(*store);
  ASSERT_OK(apply({pb::Effect::delete_node({.uuid = kAda.to_bytes()})}));
  EXPECT_TRUE(store.get(Cf::kGEdge, keys::edge_key(kShard, uuid)));

  // The node can be stored again, and the edge can be deleted without it.
  ASSERT_OK(apply({put_entity(kAda, "Ada")}));
  EXPECT_EQ(live_rows(*store), before);
  ASSERT_OK(apply({pb::Effect::delete_node({.uuid = kAda.to_bytes()}),
                   pb::Effect::delete_node({.uuid = kBob.to_bytes(), .detach = true})}));
  EXPECT_THAT(live_rows(*store), IsEmpty());
}

TEST_F(Deletion, OfANodeStopsAtRowsThatNoEdgeExplains) {
  const Uuid16 uuid = filled_uuid(0xee);
  const pb::Effect deletion = pb::Effect::delete_node({.uuid = kAda.to_bytes(), .detach = true});
  ASSERT_OK(apply({put_entity(kAda, "Ada"), put_entity(kBob, "Bob")}));
  put_edge(edge(uuid, kAda, kBob));
  put_edge(edge(uuid, kBob, kBob));  // which leaves the rows of the first in place
  EXPECT_EQ(error_text(apply({deletion})), "malformed data: endpoint incidence role mismatch");

  const Uuid16 lost = filled_uuid(0xef);
  put_edge(edge(lost, kAda, kBob));
  store.remove(Cf::kGEdge, keys::edge_key(kShard, lost));
  using enum keys::tag::Incidence;
  for (const auto tag : {kManifest, kDerived, kWitness, kHistory}) {
    const Key rows = Key::of(kShard, tag, lost);
    for (const auto& [place, value] : storage::shard_rows(*store, kShard)) {
      const auto& [family, key] = place;
      if (family == Cf::kGEdgeIncidence && key.starts_with(rows.view())) store.remove(family, key);
    }
  }
  EXPECT_EQ(error_text(apply({deletion})), "malformed data: endpoint incidence has no edge record");
}

TEST_F(Deletion, OfWhatIsNotThereWritesNothing) {
  const Bytes uuid = kAda.to_bytes();
  ASSERT_OK(apply({pb::Effect::delete_edge({.edge_uuid = uuid}),
                   pb::Effect::delete_node({.uuid = uuid, .detach = true})}));
  for (const auto& [place, value] : storage::shard_rows(*store, kShard)) {
    EXPECT_EQ(place.first, Cf::kSMeta);
  }
  for (const pb::Effect& effect : {pb::Effect::delete_edge({.edge_uuid = uuid.substr(1)}),
                                   pb::Effect::delete_node({.uuid = uuid.substr(1)})}) {
    EXPECT_EQ(error_text(apply({effect})), "invalid effects batch: uuid is not 16 bytes");
  }
}

// A wipe of the postings removes documents from the index. A later deletion must not subtract them
// from its statistics again.
TEST_F(Deletion, AfterAWipeOfThePostingsKeepsTheStatistics) {
  ASSERT_OK(apply({put_entity(kAda, "Ada")}));
  const Key length = keys::stat_doclen_key(kShard, 1, kAda);
  ASSERT_OK(
      apply({pb::Effect::wipe_rows({.family = std::to_underlying(Cf::kTStat),
                                    .keys = {Bytes(length.view().substr(keys::kShardSize))}})}));
  ASSERT_OK(apply({put_entity(kBob, "Ada")}));
  ASSERT_OK(apply({pb::Effect::delete_node({.uuid = kAda.to_bytes()})}));
  const storage::ShardRows after = live_rows(*store);
  EXPECT_TRUE(after.contains({Cf::kTStat, keys::stat_corpus_key(kShard, 1).to_bytes()}));
}

}  // namespace
}  // namespace kelbrant::graph
