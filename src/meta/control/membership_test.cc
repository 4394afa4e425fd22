#include "meta/control/membership.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string>

#include <fmt/format.h>

#include "base/random.h"
#include "meta/control/cluster_rows.h"
#include "meta/control/placer.h"
#include "meta/testing/test_state.h"
#include "raft/core/testing/cluster.h"

namespace kelbrant::meta {
namespace {

using raft::NodeId;
using raft::core::Cluster;
using raft::core::RawNode;
using Ids = std::vector<NodeId>;

constexpr auto kUp = pb::NodeStatus::kUp;
constexpr auto kDraining = pb::NodeStatus::kDraining;

std::string describe(const MembershipAction& action) {
  if (const auto* over = std::get_if<HandOver>(&action)) {
    return fmt::format("hand over to {}", over->target);
  }
  const auto* const change = std::get_if<raft::DodConfChange>(&action);
  constexpr std::string_view kKinds[] = {"let vote", "remove", "make a learner of"};
  return change ? fmt::format("{} {}", kKinds[static_cast<int>(change->kind)], change->node)
                : "nothing";
}

TEST(MembershipTest, TakesOneSafeStepAtATime) {
  const struct {
    Ids voters, learners;
    Ids silent;    // members that do not answer
    Ids behind;    // that answer, but lack entries, or have many to apply
    Ids up, gone;  // as the directory says
    Ids wanted;
    std::string_view action;
  } cases[] = {
      {{1, 2, 3}, {}, {}, {}, {1, 2, 3}, {}, {1, 2, 3}, "nothing"},
      {{1, 2, 3}, {}, {}, {}, {1, 2, 3, 4}, {}, {1, 2, 3, 4}, "make a learner of 4"},
      // A new member votes once it has caught up, and a mistyped address never does.
      {{1}, {4}, {4}, {}, {1, 4}, {}, {1, 4}, "nothing"},
      {{1}, {4}, {}, {4}, {1, 4}, {}, {1, 4}, "nothing"},
      {{1}, {4}, {}, {}, {1, 4}, {}, {1, 4}, "let vote 4"},
      // A node that is up stays as a learner; one that is not is removed.
      {{1, 2, 3, 4}, {}, {}, {}, {1, 2, 3, 4}, {}, {1, 2, 4}, "make a learner of 3"},
      {{1, 2, 3, 4}, {}, {3}, {}, {1, 2, 4}, {3}, {1, 2, 4}, "remove 3"},
      {{1, 2}, {3}, {}, {}, {1, 2}, {3}, {1, 2}, "remove 3"},
      {{1, 2}, {3}, {}, {}, {1, 2, 3}, {}, {1, 2}, "nothing"},
      // No voter is retired before all wanted ones vote, or if the others would have no majority.
      {{1, 2, 3}, {4}, {3, 4}, {}, {1, 2, 4}, {3}, {1, 2, 4}, "nothing"},
      {{1, 2, 3}, {}, {2}, {}, {1, 2}, {3}, {1, 2}, "nothing"},
      {{1, 2, 3, 4}, {}, {2}, {}, {1, 2, 4}, {3}, {1, 2, 4}, "remove 3"},
      // The directory of a new cluster is not complete yet.
      {{1, 2, 3}, {}, {}, {}, {1}, {}, {1}, "nothing"},
      {{1, 2, 3}, {}, {}, {}, {}, {}, {}, "nothing"},
      // The leader keeps its vote as long as it leads, and lets go if its node leaves.
      {{1, 2, 3}, {}, {}, {}, {1, 2, 3}, {}, {2, 3}, "nothing"},
      {{1, 2}, {}, {}, {2}, {2}, {1}, {2}, "nothing"},
      {{1, 2}, {}, {}, {}, {2}, {1}, {2}, "hand over to 2"},
      {{1, 2, 3}, {}, {2}, {}, {2, 3}, {1}, {2, 3}, "hand over to 3"},
  };
  for (const auto& [voters, learners, silent, behind, up, gone, wanted, action] : cases) {
    WantedMembers members{.voters = wanted};
    for (const NodeId id : up) members.nodes.push_back({.node_id = id, .status = kUp});
    for (const NodeId id : gone) members.nodes.push_back({.node_id = id, .status = kDraining});
    for (const bool lacks_entries : {false, true}) {
      MembershipState group{
          .leader = 1, .conf = {.voters = voters, .learners = learners}, .caught_up = 10};
      const auto is_in = [](const Ids& ids, NodeId id) { return std::ranges::count(ids, id) > 0; };
      for (NodeId id = 2; id <= 4; ++id) {
        if (!is_in(voters, id) && !is_in(learners, id)) continue;
        const bool is_behind = is_in(behind, id);
        group.progress.push_back({.id = id,
                                  .match = is_behind && lacks_entries ? 9u : 10u,
                                  .answering = !is_in(silent, id),
                                  .can_serve = !is_behind || lacks_entries});
      }
      EXPECT_EQ(describe(next_membership_action(group, members)), action)
          << testing::PrintToString(std::tuple(voters, learners, silent, up, wanted));
    }
  }
}

TEST(MembershipTest, WantsWhatThePlacerChoseAndIsUp) {
  TestState state;
  for (const NodeId id : {0, 1, 2, 3}) {
    state.apply(pb::MetaCommand::register_node(
        {pb::NodeInfo{.node_id = id, .status = id == 3 ? kDraining : kUp}}));
  }
  state.apply(pb::MetaCommand::set_desired_replicas(
      {pb::DesiredReplicas{.shard_id = 1, .replicas = {{.node_id = 3}, {.node_id = 0}}}}));
  state.apply(pb::MetaCommand::set_desired_replicas(
      {pb::DesiredReplicas{.shard_id = 2, .replicas = {{.node_id = 3}}}}));
  EXPECT_TRUE(must(read_wanted_members(*state.store, 1)).voters.empty());
  for (const auto map : {pb::SlotNamespace::kOwner, pb::SlotNamespace::kContent}) {
    state.apply(pb::MetaCommand::assign_slots({.namespace_ = map}));
  }
  EXPECT_EQ(must(read_wanted_members(*state.store, 1)).voters, (Ids{0}));
  for (const uint32_t group : {0, 2, 9}) {
    EXPECT_EQ(must(read_wanted_members(*state.store, group)).voters, (Ids{0, 1, 2}));
  }
}

// A group whose operator adds nodes, right or with a mistyped address, loses some and lets them go.
class OperatedCluster {
 public:
  static constexpr size_t kNodes = 8;

  OperatedCluster(size_t founders, uint64_t seed) : group_(kNodes, founders, config(seed)) {
    for (NodeId id = 0; id < kNodes; ++id) {
      if (id < founders) join(id);
      if (id >= founders) unreachable.insert(id);
    }
    group_.lose([this](const raft::core::Message& message) {
      return unreachable.contains(message.from) || unreachable.contains(message.to);
    });
  }

  void join(NodeId id) { directory[id] = {.node_id = id, .status = kUp}; }
  void leave(NodeId id) { directory[id].status = kDraining; }

  // One pass of the reconciler on the leader.
  void pass() {
    group_.run(30);
    const auto leader = group_.leader();
    if (!leader) return;
    RawNode& node = group_.node(*leader);
    WantedMembers wanted;
    PlacementView view{.shards = {1}, .desired_replicas = {{1, placed_}}};
    for (const auto& [id, row] : directory) {
      wanted.nodes.push_back(row);
      if (row.status == kUp) view.nodes.push_back({.node_id = id});
    }
    const Placement placement = compute_placement(view, 3);
    placed_.clear();
    for (const auto& replica : placement.at(1)) placed_.push_back(replica.node_id);
    wanted.voters = placed_;
    const auto action = next_membership_action({.leader = *leader,
                                                .conf = node.conf_state(),
                                                .progress = node.progress(),
                                                .caught_up = node.committed()},
                                               wanted);
    if (const auto* change = std::get_if<raft::DodConfChange>(&action)) {
      (void)node.propose_change({*change});
    } else if (const auto* over = std::get_if<HandOver>(&action)) {
      node.transfer(over->target);
    }
  }
  void settle() {
    for (int i = 0; i < 40; ++i) pass();
  }

  // Whether a write is answered before long.
  bool takes_writes() {
    const raft::Index before = group_.checker().committed();
    for (int i = 0; i < 20 && group_.checker().committed() == before; ++i) {
      if (const auto leader = group_.leader()) (void)group_.propose(*leader);
      group_.run(20);
    }
    return group_.checker().committed() > before;
  }

  std::set<NodeId> voters() {
    const auto conf = group_.checker().newest_conf();
    return {conf.voters.begin(), conf.voters.end()};
  }
  const std::string& violation() { return group_.checker().violation(); }

  std::map<NodeId, pb::NodeInfo> directory;
  std::set<NodeId> unreachable;

 private:
  static raft::core::Config config(uint64_t seed) {
    raft::core::Config config = raft::core::kQuickConfig;
    config.seed = seed;
    return config;
  }

  Cluster group_;
  Ids placed_;
};

TEST(MembershipTest, NoMistypedAddressCostsTheMajority) {
  Random random(test_seed());
  for (int run = 0; run < 30; ++run) {
    const size_t founders = random.one_in(2) ? 1 : 3;
    OperatedCluster cluster(founders, random.next());
    std::set<NodeId> unused;
    for (NodeId id = founders; id < OperatedCluster::kNodes; ++id) unused.insert(id);
    std::set<NodeId> mistyped;
    std::string story = fmt::format("{} founders", founders);
    ASSERT_TRUE(cluster.takes_writes()) << story;
    while (!unused.empty()) {
      const NodeId id = *unused.begin();
      unused.erase(id);
      cluster.join(id);
      if (random.one_in(2)) {
        story += fmt::format(", join {} mistyped", id);
        mistyped.insert(id);
      } else {
        story += fmt::format(", join {}", id);
        cluster.unreachable.erase(id);
      }
      for (int i = 0; i < 10; ++i) {
        cluster.pass();
        ASSERT_TRUE(cluster.takes_writes()) << story;
      }
      for (const NodeId voter : cluster.voters()) ASSERT_FALSE(mistyped.contains(voter)) << story;
      if (random.one_in(2)) continue;

      // The mistyped nodes leave. Then a node dies, and leaves, too.
      for (const NodeId wrong : mistyped) cluster.leave(wrong);
      mistyped.clear();
      cluster.settle();
      const auto voters = cluster.voters();
      if (voters.size() < 3) continue;
      const NodeId victim = *std::next(voters.begin(), random.below(voters.size()));
      story += fmt::format(", {} dies", victim);
      cluster.unreachable.insert(victim);
      ASSERT_TRUE(cluster.takes_writes()) << story;
      cluster.leave(victim);
      cluster.settle();
      ASSERT_FALSE(cluster.voters().contains(victim)) << story;
    }
    ASSERT_EQ(cluster.violation(), "") << story;
  }
}

}  // namespace
}  // namespace kelbrant::meta
