// Edges between shards, on nodes whose leaders change.

#include "cluster/outbox_drainer.h"

#include <fmt/core.h>

#include "cluster/testing/test_cluster.h"
#include "exec/engine.h"
#include "exec/outcome.h"
#include "graph/meta.h"
#include "graph/records.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"

namespace kelbrant::cluster {
namespace {

using storage::numbered_uuid;
using storage::uuid_text;

class OutboxDrainerTest : public testing::Test {
 protected:
  // The drainer of shard 1's leader gets through a whole turn, in which it may need others to lead.
  void drain() {
    ASSERT_TRUE(eventually([&] {
      cluster_.leader(2);
      const raft::NodeId leader = cluster_.leader(1);
      OutboxDrainer drainer(cluster_.engine(leader, 1), cluster_[leader].coordinator,
                            cluster_[leader].proposer);
      return drainer.drain_once() && drainer.repair_once() && drainer.repair_once() &&
             drainer.trim_once() && cluster_.leader(1) == leader;
    }));
  }

  // What the leader of shard 2 has of the edge.
  std::optional<pb::EdgeRecord> copy(uint64_t edge) {
    const storage::Store& store = cluster_.engine(cluster_.leader(2), 2)->store();
    rivize::Txn txn = store.begin();
    return must(graph::get_edge(txn, store, 2, numbered_uuid(edge)));
  }

  static std::string entity(uint64_t number, std::string_view group) {
    return fmt::format("(:Entity {{uuid: '{}', group_id: '{}'}})", uuid_text(numbered_uuid(number)),
                       group);
  }
  void write(uint32_t shard, const std::string& script) {
    ASSERT_TRUE(eventually([&] {
      return cluster_.engine(cluster_.leader(shard), shard)->execute(script).has_value();
    }));
  }

  const TestCluster cluster_{3, 2};
  const std::string here_ = cluster_.group_on(1);
  const std::string there_ = cluster_.group_on(2);
};

TEST_F(OutboxDrainerTest, AnEdgeLandsOnceItsTargetIsThereAndStaysGoneOnceDeleted) {
  write(1, fmt::format("CREATE {}-[:KNOWS {{uuid: '{}'}}]->{}", entity(1, here_),
                       uuid_text(numbered_uuid(100)), entity(2, there_)));
  drain();
  EXPECT_FALSE(copy(100));
  write(2, "CREATE " + entity(2, there_));
  // Its leader looks at its own replica of shard 2, which may be a moment behind.
  EXPECT_TRUE(eventually([&] {
    drain();
    return copy(100).has_value();
  }));

  write(1, "MATCH ()-[r:KNOWS]->() DELETE r");
  drain();
  EXPECT_FALSE(copy(100));
  // Each new leader delivers everything again.
  for (raft::NodeId node = 0; node < 3; ++node) {
    cluster_.make_leader(1, node);
    cluster_.make_leader(2, (node + 1) % 3);
    drain();
    EXPECT_FALSE(copy(100));
  }
}

TEST_F(OutboxDrainerTest, ARejectedMirrorHoldsUpNoOther) {
  // No write queues one that has no effect, but whatever lies there must not lie there for ever.
  const storage::Store& store = cluster_.engine(cluster_.leader(1), 1)->store();
  rivize::Txn txn = store.begin();
  must(txn.put(store[storage::Cf::kSOutbox], storage::keys::outbox_key(1, 0),
               wire::encode(pb::MirrorOut{.target_shard = 2})));
  must(graph::write_meta_number(txn, store, 1, storage::MetaTag::kOutboxSeq, 1));
  must(txn.commit());

  write(2, "CREATE " + entity(2, there_));
  write(1, fmt::format("CREATE {}-[:KNOWS {{uuid: '{}'}}]->{}", entity(1, here_),
                       uuid_text(numbered_uuid(100)), entity(2, there_)));
  drain();
  EXPECT_TRUE(copy(100));
}

// Its first shard must not take back what the second has sent.
TEST(OutboxRepair, AnEdgeThatMovedToAnotherShardKeepsItsCopy) {
  const TestCluster cluster(1, 3);
  const auto write = [&](uint32_t shard, const std::string& script) {
    ASSERT_TRUE(eventually([&] { return cluster.engine(0, shard)->execute(script).has_value(); }));
  };
  const auto ends = [&](uint32_t shard) {
    return fmt::format(
        "(:Entity {{uuid: '{}', group_id: '{}'}})-[:KNOWS {{uuid: '{}'}}]->"
        "(:Entity {{uuid: '{}', group_id: '{}'}})",
        uuid_text(numbered_uuid(shard)), cluster.group_on(shard), uuid_text(numbered_uuid(100)),
        uuid_text(numbered_uuid(9)), cluster.group_on(3));
  };
  write(3, fmt::format("CREATE (:Entity {{uuid: '{}', group_id: '{}'}})",
                       uuid_text(numbered_uuid(9)), cluster.group_on(3)));
  OutboxDrainer first(cluster.engine(0, 1), cluster[0].coordinator, cluster[0].proposer);
  OutboxDrainer second(cluster.engine(0, 2), cluster[0].coordinator, cluster[0].proposer);
  write(1, "CREATE " + ends(1));
  write(1, "MATCH ()-[r:KNOWS]->() DELETE r");
  ASSERT_OK(first.drain_once());
  write(2, "CREATE " + ends(2));
  ASSERT_OK(second.drain_once());

  const exec::Engine& target = *cluster.engine(0, 3);
  const uint64_t landed = target.applier().current_index();
  for (int turn = 0; turn < 3; ++turn) {
    ASSERT_OK(first.repair_once());
    ASSERT_OK(second.repair_once());
  }
  EXPECT_EQ(target.applier().current_index(), landed);
  rivize::Txn txn = target.store().begin();
  EXPECT_TRUE(must(graph::get_edge(txn, target.store(), 3, numbered_uuid(100))));
}

}  // namespace
}  // namespace kelbrant::cluster
