// Edges between shards, on nodes whose leaders change.

#include "cluster/outbox_drainer.h"

#include <atomic>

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

// Runs enough turns for two repairs after the delivery of each edge.
bool run_turns(OutboxDrainer& drainer) {
  for (int turn = 0; turn <= 20; ++turn) {
    drainer.run_once();
    if (!drainer.wait()) return false;
  }
  return true;
}

class OutboxDrainerTest : public testing::Test {
 protected:
  // Runs the drainer of shard 1's leader until all succeeds, for which other shards need leaders.
  void drain() {
    ASSERT_TRUE(eventually([&] {
      cluster_.leader(2);
      const raft::NodeId leader = cluster_.leader(1);
      OutboxDrainer drainer(cluster_.engine(leader, 1), cluster_[leader].coordinator,
                            cluster_[leader].proposer);
      return run_turns(drainer) && cluster_.leader(1) == leader;
    }));
  }

  // The copy of the edge on the leader of shard 2.
  std::optional<pb::EdgeRecord> copy(uint64_t edge) {
    const storage::Store& store = cluster_.engine(cluster_.leader(2), 2)->store();
    rivize::Txn txn = store.begin();
    return must(graph::get_edge({txn, store, 2}, numbered_uuid(edge)));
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
  // The leader of shard 1 looks at its own replica of shard 2, which may be a moment behind.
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
  // No write queues a row without an effect, but if there is one, it must not stay for ever.
  const storage::Store& store = cluster_.engine(cluster_.leader(1), 1)->store();
  rivize::Txn txn = store.begin();
  must(txn.put(store[storage::Cf::kSOutbox], storage::keys::outbox_key(1, 0),
               wire::encode(pb::MirrorOut{.target_shard = 2})));
  must(graph::write_meta_number({txn, store, 1}, storage::MetaTag::kOutboxSeq, 1));
  must(txn.commit());

  write(2, "CREATE " + entity(2, there_));
  write(1, fmt::format("CREATE {}-[:KNOWS {{uuid: '{}'}}]->{}", entity(1, here_),
                       uuid_text(numbered_uuid(100)), entity(2, there_)));
  drain();
  EXPECT_TRUE(copy(100));
}

TEST_F(OutboxDrainerTest, ADamagedRowOfTheTargetHoldsUpOnlyItsEdge) {
  for (raft::NodeId node = 0; node < 3; ++node) {
    const storage::Store& store = cluster_.engine(node, 2)->store();
    rivize::Txn txn = store.begin();
    must(txn.put(store[storage::Cf::kGEdgeIncidence],
                 storage::keys::edge_history_key(2, numbered_uuid(100)), "damaged"));
    must(txn.commit());
  }
  write(2, "CREATE " + entity(2, there_));
  for (const uint64_t edge : {100, 101}) {
    write(1, fmt::format("CREATE {}-[:KNOWS {{uuid: '{}'}}]->{}", entity(edge - 90, here_),
                         uuid_text(numbered_uuid(edge)), entity(2, there_)));
  }
  drain();
  EXPECT_TRUE(copy(101));
  EXPECT_FALSE(copy(100));
}

// Delays the batches for one shard.
class BrokenRoad final : public GroupProposer {
 public:
  BrokenRoad(std::shared_ptr<GroupProposer> others, uint32_t closed)
      : others_(std::move(others)), closed_(closed) {}

  Result<graph::ApplyReply> propose_to_group(uint32_t shard,
                                             const pb::EffectsBatch& batch) override {
    if (shard == closed_) {
      opening.wait(false);
      if (!is_whole) return fail(Error(Error::kUnavailable, "no leader"));
    }
    return others_->propose_to_group(shard, batch);
  }

  std::atomic<bool> opening = false;
  std::atomic<bool> is_whole = false;

 private:
  const std::shared_ptr<GroupProposer> others_;
  const uint32_t closed_;
};

TEST(OutboxPace, AShardThatCannotBeReachedHoldsUpNoOther) {
  const TestCluster cluster(1, 3);
  const auto node = [&](uint64_t number, uint32_t shard) {
    return fmt::format("(:Entity {{uuid: '{}', group_id: '{}'}})", uuid_text(numbered_uuid(number)),
                       cluster.group_on(shard));
  };
  const auto write = [&](uint32_t shard, const std::string& script) {
    ASSERT_TRUE(eventually([&] { return cluster.engine(0, shard)->execute(script).has_value(); }));
  };
  const auto has_copy = [&](uint32_t shard) {
    const storage::Store& store = cluster.engine(0, shard)->store();
    rivize::Txn txn = store.begin();
    return must(graph::get_edge({txn, store, shard}, numbered_uuid(100 + shard))).has_value();
  };
  for (const uint32_t shard : {2, 3}) write(shard, "CREATE " + node(shard, shard));
  const auto link_to = [&](uint32_t shard) {
    write(1, fmt::format("CREATE {}-[:KNOWS {{uuid: '{}'}}]->{}", node(10 + shard, 1),
                         uuid_text(numbered_uuid(100 + shard)), node(shard, shard)));
  };

  const auto road = std::make_shared<BrokenRoad>(cluster[0].proposer, 3);
  OutboxDrainer drainer(cluster.engine(0, 1), cluster[0].coordinator, road);
  link_to(3);
  drainer.run_once();
  link_to(2);
  EXPECT_TRUE(eventually([&] {
    drainer.run_once();
    return has_copy(2);
  }));

  // The next drainer still finds the rows that were not delivered.
  road->opening = true;
  road->opening.notify_all();
  EXPECT_FALSE(drainer.wait());
  EXPECT_FALSE(has_copy(3));
  road->is_whole = true;
  OutboxDrainer next(cluster.engine(0, 1), cluster[0].coordinator, road);
  ASSERT_TRUE(run_turns(next));
  EXPECT_TRUE(has_copy(3));
}

// The repair of the edge's first shard must not delete the copy that the second has sent.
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
  first.run_once();
  ASSERT_TRUE(first.wait());
  write(2, "CREATE " + ends(2));
  second.run_once();
  ASSERT_TRUE(second.wait());

  const exec::Engine& target = *cluster.engine(0, 3);
  const uint64_t landed = target.status().applied();
  ASSERT_TRUE(run_turns(first));
  ASSERT_TRUE(run_turns(second));
  EXPECT_EQ(target.status().applied(), landed);
  rivize::Txn txn = target.store().begin();
  EXPECT_TRUE(must(graph::get_edge({txn, target.store(), 3}, numbered_uuid(100))));
}

}  // namespace
}  // namespace kelbrant::cluster
