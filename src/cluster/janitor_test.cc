#include "cluster/janitor.h"

#include <set>

#include "base/testing/manual_clock.h"
#include "cluster/testing/test_cluster.h"
#include "storage/scan.h"

namespace kelbrant::cluster {
namespace {

using graph::Cf;
using std::chrono::hours;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class JanitorTest : public testing::Test {
 protected:
  graph::ApplyReply write(const Bytes& request_id, std::vector<pb::Effect> effects = {}) {
    const pb::EffectsBatch batch{
        .request_id = request_id, .created_at_us = clock_.now_us(), .effects = std::move(effects)};
    std::optional<graph::ApplyReply> reply;
    EXPECT_TRUE(eventually([&] {
      const auto applied =
          cluster_.engine(cluster_.leader(1), 1)->commit(exec::CommitMode::kBackground, batch);
      if (applied) reply = **applied;
      return applied.has_value();
    }));
    return reply.value_or(graph::ApplyReply());
  }

  void sweep() {
    EXPECT_TRUE(eventually([&] {
      const raft::NodeId leader = cluster_.leader(1);
      return Janitor(cluster_.engine(leader, 1), clock_).sweep() && cluster_.leader(1) == leader;
    }));
  }

  // The keys of a family without their shard, from a replica that has applied everything.
  std::set<Bytes> ids(raft::NodeId node, Cf family) {
    const auto engine = cluster_.engine(node, 1);
    EXPECT_TRUE(eventually(
        [&] { return engine->begin_read(exec::ReadConsistency::stale(0)).has_value(); }));
    std::set<Bytes> ids;
    rivize::Txn txn = engine->store().begin();
    must(storage::scan_prefix(
        txn, engine->store()[family], graph::keys::shard_prefix(1),
        [&](ByteView key, ByteView) { ids.emplace(key.substr(graph::keys::kShardSize)); }));
    return ids;
  }

  ManualClock clock_;
  const TestCluster cluster_{3, 1};
};

TEST_F(JanitorTest, RemovesWhatIsLongExpiredFromAllReplicas) {
  const Bytes mirror = "mo" + Bytes(12, '\0');
  const Bytes nonce(32, 'n');
  const pb::Effect challenge = pb::Effect::put_challenge(
      {.challenge = pb::Challenge{.nonce = nonce, .expires_at_us = clock_.now_us() + 60'000'000}});
  write("old", {challenge});
  write("reused");
  write(mirror);
  sweep();
  EXPECT_THAT(ids(0, Cf::kSDedup), UnorderedElementsAre("old", "reused", mirror));

  // The replies expired less than an hour ago.
  clock_.advance(hours(24) + std::chrono::minutes(30));
  sweep();
  EXPECT_THAT(ids(0, Cf::kSDedup), UnorderedElementsAre("old", "reused", mirror));
  const graph::ApplyReply second = write("reused");

  clock_.advance(std::chrono::minutes(90));
  sweep();
  for (raft::NodeId node = 0; node < 3; ++node) {
    EXPECT_THAT(ids(node, Cf::kSDedup), UnorderedElementsAre("reused", mirror));
    EXPECT_THAT(ids(node, Cf::kChallenges), IsEmpty());
  }
  EXPECT_EQ(write("reused").applied_index, second.applied_index);
}

}  // namespace
}  // namespace kelbrant::cluster
