#include "cluster/load_reporter.h"

#include "exec/testing/searched_shard.h"

namespace kelbrant::cluster {
namespace {

class TestProposer final : public meta::MetaProposer {
 public:
  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override {
    commands.push_back(command);
    return fail(raft::Failure{"no leader"});
  }

  std::vector<pb::MetaCommand> commands;
};

TEST(LoadReporter, TellsTheRequestsOfASecond) {
  const exec::SearchedShard shard(4);
  const auto coordinator = std::make_shared<Coordinator>(shard.engine());
  const auto proposer = std::make_shared<TestProposer>();
  LoadReporter reporter(shard.engine(), coordinator, proposer);
  const auto ask = [&](int times, Access access) {
    for (int i = 0; i < times; ++i) (void)coordinator->plan_cypher("g1", access, 0);
  };

  ask(100, Access::kRead);
  pb::ShardLoad load = *reporter.sample(1'000'000);
  EXPECT_EQ(std::tuple(load.shard_id, load.seq, load.read_qps, load.write_qps),
            std::tuple(4, 1, 0, 0));
  ask(200, Access::kRead);
  ask(3, Access::kWrite);
  load = *reporter.sample(3'000'000);
  EXPECT_EQ(std::tuple(load.seq, load.read_qps, load.write_qps), std::tuple(2, 100, 1.5));
  ask(1, Access::kRead);
  load = *reporter.sample(2'000'000);  // the clock was set back
  EXPECT_EQ(std::tuple(load.seq, load.read_qps), std::tuple(3, 0));

  reporter.report_once();  // and if that fails, the next one counts
  ASSERT_EQ(proposer->commands.size(), 1);
  EXPECT_EQ(proposer->commands[0].cmd.report_shard_load()->load->seq, 4);
}

}  // namespace
}  // namespace kelbrant::cluster
