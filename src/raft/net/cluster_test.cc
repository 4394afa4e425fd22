// Nodes in processes of their own, which reach each other over real ports and die by `kill -9`.

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>
#include <utility>

#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "raft/net/testing/host_process.h"
#include "raft/net/testing/test_host.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

class ClusterTest : public testing::Test {
 protected:
  void start(NodeId node) {
    nodes_[node] = std::make_unique<HostProcess>(node, dir_ / std::to_string(node), options_);
    for (const auto& [id, other] : nodes_) {
      if (!other) continue;
      other->set_peer(node, nodes_[node]->address());
      nodes_[node]->set_peer(id, other->address());
    }
  }
  void start_all() {
    for (const NodeId node : {1, 2, 3}) start(node);
  }
  void kill(NodeId node) { nodes_[node].reset(); }

  // Writes through any node, and retries if the group changes its leader meanwhile.
  void write(NodeId node, GroupId group, const std::string& text) {
    ASSERT_TRUE(eventually([&] { return nodes_[node]->write(group, text).has_value(); }));
  }

  NodeId leader(GroupId group) {
    NodeId leader = 0;
    const bool found = eventually([&] {
      for (const auto& [id, node] : nodes_) {
        if (node && node->leads(group)) leader = id;
      }
      return leader != 0;
    });
    INVARIANT(found, "the group has a leader in time");
    return leader;
  }

  // Waits until all running nodes hold the same commands, and have applied each once.
  std::string converge(GroupId group) {
    std::optional<HostProcess::State> state;
    EXPECT_TRUE(eventually(
        [&] {
          state.reset();
          for (const auto& [id, node] : nodes_) {
            if (!node) continue;
            const auto own = node->state(group);
            if (!own || (state && *state != *own)) return false;
            state = own;
          }
          return true;
        },
        2min))
        << "group " << group;
    const std::string commands = state ? state->commands : "";
    const uint64_t kept =
        std::ranges::count(commands, '\n') - (commands.contains("\nfill") ? 1 : 0);
    EXPECT_EQ(state->counted, kept);
    return commands;
  }

  // Removes the images, or changes a byte of each.
  void damage_images(NodeId node, GroupId group, bool remove) {
    int damaged = 0;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(dir_ / std::to_string(node))) {
      const std::string name = file.path().filename();
      if (file.path().parent_path().filename() != "snapshots") continue;
      if (!name.starts_with(std::to_string(group) + '-')) continue;
      ++damaged;
      if (remove) {
        std::filesystem::remove(file.path());
      } else {
        std::fstream(file.path(), std::ios::in | std::ios::out).seekp(100).put('!');
      }
    }
    EXPECT_GT(damaged, 0);
  }

  const TempDir dir_;
  HostProcessOptions options_;
  std::map<NodeId, std::unique_ptr<HostProcess>> nodes_;
};

class ClusterTlsTest : public ClusterTest, public testing::WithParamInterface<const char*> {};

TEST_P(ClusterTlsTest, KeepsEveryAnsweredWriteWhileLeadersDie) {
  options_.tls = GetParam();
  if (options_.tls == "manual") {
    options_.tls = dir_ / "manual";
    must(NodeTls::load_or_mint_auto(options_.tls, "cluster", default_sans({}, {}), false));
  }
  start_all();

  std::map<GroupId, std::vector<std::string>> answered;
  int next = 0;
  const auto write_some = [&](GroupId group) {
    // By way of whichever node is asked: it forwards what it does not lead.
    for (const auto& [id, node] : nodes_) {
      if (!node) continue;
      const std::string text = "command " + std::to_string(++next) + ";";
      if (node->write(group, text)) answered[group].push_back(text);
    }
  };
  for (const GroupId group : kTestGroups) {
    std::atomic<bool> stop = false;
    const NodeId victim = leader(group);
    // Under load, so that the kill meets writes at every stage.
    std::thread load([&, survivor = nodes_[victim % 3 + 1].get()] {
      for (int i = 0; !stop; ++i) (void)survivor->write(group, fmt::format("load {};", i));
    });
    for (int i = 0; i < 10; ++i) write_some(group);
    kill(victim);
    leader(group);
    write_some(group);
    stop = true;
    load.join();
    start(victim);
  }
  for (const GroupId group : kTestGroups) {
    const std::string commands = converge(group);
    EXPECT_FALSE(answered[group].empty());
    for (const std::string& text : answered[group]) {
      EXPECT_THAT(commands, testing::HasSubstr(text));
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, ClusterTlsTest, testing::Values("off", "auto", "manual"),
                         [](const auto& mode) { return std::string(mode.param); });

TEST_F(ClusterTest, ASilentAddressHoldsUpNobody) {
  options_.tls = "auto";
  // A peer that never answers: its system accepts connections, but nobody reads them.
  const edge::Listener silent = must(edge::Listener::bind("127.0.0.1:0"));
  for (const NodeId node : {1, 2, 3}) {
    start(node);
    nodes_[node]->set_peer(9, silent.address());
  }
  write(1, 3, "command");
  EXPECT_THAT(converge(3), testing::HasSubstr("command"));
}

// If the others refused what one has put into the log, nothing behind it would ever commit.
TEST_F(ClusterTest, ALargeCommandTravelsWhateverTheOthersAreTold) {
  for (const NodeId node : {1, 2, 3}) {
    const ScopedEnv limit("KELBRANT_RAFT_MAX_MSG_MB", node == 1 ? "16" : "1");
    start(node);
  }
  write(1, 3, "large" + Bytes(5 << 20, 'x'));
  EXPECT_THAT(converge(3), testing::HasSubstr("large"));
}

TEST_F(ClusterTest, LogsAreCompactedAndAReturningNodeFetchesTheImage) {
  start_all();
  const NodeId absent = leader(3) % 3 + 1;
  kill(absent);
  const NodeId present = absent % 3 + 1;
  write(present, 3, "kept");
  for (int i = 0; i < 200; ++i) {
    write(present, 3, fmt::format("fill {} {}", i, Bytes(1 << 20, 'x')));
  }
  for (const auto& [id, node] : nodes_) {
    if (id != absent) {
      EXPECT_TRUE(eventually([&] { return node->has_compacted(3); }, 1min));
    }
  }
  // The leader finds out as it sends its image, and makes another, though no entry is newer.
  bool is_lost = false;
  for (const auto& [id, node] : nodes_) {
    if (id != absent) damage_images(id, 3, std::exchange(is_lost, true));
  }
  // Kills the fetching node at some point of the fetch, twice.
  for (const auto life : {50ms, 300ms}) {
    start(absent);
    std::this_thread::sleep_for(life);
    kill(absent);
  }
  start(absent);
  EXPECT_THAT(converge(3), testing::HasSubstr("fill 199"));
  EXPECT_TRUE(nodes_[absent]->has_compacted(3));
}

}  // namespace
}  // namespace kelbrant::raft
