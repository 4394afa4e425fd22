#include "cluster/group_proposer.h"

#include "cluster/testing/test_cluster.h"

namespace kelbrant::cluster {
namespace {

// A follower may not have applied yet what the batch depends on.
TEST(GroupProposer, LeavesItToTheLeaderToJudgeABatch) {
  const TestCluster cluster(3, 1);
  const raft::NodeId leader = cluster.leader(1);
  const auto wrong = pb::RaftCommand::effects({.shard_id = 2, .request_id = "r"});
  const auto asked = [&](raft::NodeId node) {
    return error_text(cluster[node].host->propose(1, wrong));
  };
  EXPECT_EQ(asked((leader + 1) % 3), "not leader");
  EXPECT_THAT(asked(leader), testing::HasSubstr("does not match target shard"));
}

}  // namespace
}  // namespace kelbrant::cluster
