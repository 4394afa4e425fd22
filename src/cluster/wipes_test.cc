// Wipes in a cluster: they reach all replicas from any node, and nobody undoes them.

#include <future>
#include <optional>
#include <thread>

#include <fmt/core.h>

#include "cluster/testing/test_cluster.h"
#include "exec/outcome.h"
#include "exec/wipe.h"
#include "graph/inspect/counts.h"
#include "graph/records.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/codec.h"

namespace kelbrant::cluster {
namespace {

using storage::numbered_uuid;

TEST(Wipes, WaitForAWriterThatWouldPutBackWhatItHasRead) {
  const TestCluster cluster(3, 1);
  const std::string group = cluster.group_on(1);
  const std::string script = fmt::format("CREATE (:Entity {{uuid: '{}', group_id: '{}'}})",
                                         storage::uuid_text(numbered_uuid(1)), group);
  for (const raft::NodeId distance : {0, 1}) {
    ASSERT_TRUE(eventually(
        [&] { return cluster.engine(cluster.leader(1), 1)->execute(script).has_value(); }));
    const raft::NodeId leader = cluster.leader(1);
    std::promise<void> has_read;
    std::jthread writer([&, engine = cluster.engine(leader, 1)] {
      bool is_first = true;
      // A failed commit is fine here: it cannot undo the wipe either.
      (void)engine->commit(exec::CommitMode::kForeground, [&](exec::Batch& batch) -> Result<> {
        if (auto node = TRY(graph::get_node(batch.at, numbered_uuid(1)))) {
          batch.add(pb::Effect::put_node(*std::move(node)));
        }
        if (std::exchange(is_first, false)) has_read.set_value();
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        return {};
      });
    });
    const bool is_building =
        has_read.get_future().wait_for(std::chrono::seconds(30)) == std::future_status::ready;
    ASSERT_TRUE(is_building);
    const pb::EffectsBatch wipe{.shard_id = 1,
                                .effects = {pb::Effect::wipe_group({.group_id = group})}};
    EXPECT_TRUE(eventually([&] {
      return cluster[(leader + distance) % 3].proposer->propose_to_group(1, wipe).has_value();
    }));
    writer.join();
    for (raft::NodeId node = 0; node < 3; ++node) {
      EXPECT_TRUE(eventually([&] {
        const auto& store = cluster.engine(node, 1)->store();
        return must(graph::wipe_group_counts(store, 1, group)).at("g_node") == 0;
      }));
    }
  }
}

TEST(Wipes, AreToldWhyTheLeaderRefusesThem) {
  const TestCluster cluster(3, 1);
  const storage::Key installed =
      storage::keys::pack_record_key(1, 7, storage::ElementKind::kNode, numbered_uuid(1));
  for (const raft::NodeId id : {0, 1, 2}) {
    const storage::Store& store = cluster.engine(id, 1)->store();
    rivize::Txn txn = store.begin();
    must(txn.put(store[storage::Cf::kPackIndex], installed, ""));
    must(txn.commit());
  }
  for (const raft::NodeId id : {0, 1, 2}) {
    EXPECT_TRUE(eventually([&] {  // the leader may change meanwhile
      const auto wiped = cluster[id].proposer->propose_to_group(
          1, {.shard_id = 1, .effects = {pb::Effect::wipe_group({})}});
      return error_text(wiped).contains("holds records of installed packs") &&
             wiped.error().code() == Error::kRejected;
    }));
  }
}

// By then another leader may have repeated the wipe, and answered it.
TEST(Wipes, DeleteNothingOnceTheirTermIsOver) {
  const TestCluster cluster(3, 1);
  const std::string group = cluster.group_on(1);
  const raft::NodeId leader = cluster.leader(1);
  const auto engine = cluster.engine(leader, 1);
  const pb::EffectsBatch wipe{.effects = {pb::Effect::wipe_group({.group_id = group})}};
  std::optional<Turns::Turn> earlier(std::in_place, engine->wipes(), wire::encode(wipe));
  std::promise<void> has_started;
  std::future<bool> is_done = std::async(std::launch::async, [&] {
    has_started.set_value();
    return exec::commit_wipe(*engine, wipe).has_value();
  });
  has_started.get_future().wait();
  std::this_thread::sleep_for(std::chrono::milliseconds(100));  // it waits for its turn

  cluster.make_leader(1, (leader + 1) % 3);
  ASSERT_TRUE(eventually([&] {
    cluster.make_leader(1, leader);
    const auto stored =
        engine->execute(fmt::format("CREATE (:Entity {{uuid: '{}', group_id: '{}'}})",
                                    storage::uuid_text(numbered_uuid(1)), group));
    return stored.has_value();
  }));
  earlier.reset();
  EXPECT_FALSE(is_done.get());
  EXPECT_EQ(must(graph::wipe_group_counts(engine->store(), 1, group)).at("g_node"), 1);
}

}  // namespace
}  // namespace kelbrant::cluster
