#include "meta/meta_proposer.h"

#include <chrono>
#include <thread>

#include <unistd.h>

#include "base/testing/child_process.h"
#include "base/testing/scoped_env.h"
#include "edge/server.h"
#include "meta/llm_config.h"
#include "meta/meta_handle.h"
#include "meta/meta_keyring.h"
#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

using Cmd = pb::MetaCommand::Cmd;
using raft::NodeId;

// A node on a real port that hosts the meta group.
class MetaNode {
 public:
  MetaNode(NodeId node, const std::string& dir, std::vector<NodeId> voters) {
    edge::Listener listener = must(edge::Listener::bind("127.0.0.1:0"));
    address = listener.address();
    store = must(Store::open(dir + "/meta", storage::test_store_options()));
    host = must(raft::ShardHost::new_unserved({.node = node, .raft_dir = dir + "/raft"}));
    host->install_internal_rpc_keyring(std::make_shared<MetaKeyring>(store));
    group = must(host->create_group(
        0, std::make_unique<MetaApplier>(store, std::make_shared<RoutingCache>(pb::RoutingTable())),
        std::move(voters)));
    edge::Routes routes;
    host->raft_transport_service()->add_to(routes);
    server = must(edge::Server::start(std::move(listener), std::move(routes)));
  }

  template <typename Read, typename... Args>
  auto read(Read read, const Args&... args) const {
    Txn txn = store->begin();
    return must(read(txn, *store, args...));
  }

  std::string address;
  std::shared_ptr<Store> store;
  std::unique_ptr<raft::ShardHost> host;
  std::shared_ptr<raft::RaftNode> group;
  std::unique_ptr<edge::Server> server;
};

// Node 0 in a process of its own. It installs the first key once it leads.
CHILD_MAIN(node_0) {
  const MetaNode node(0, args[0], {0, 2});
  node.host->peers()->set(0, node.address);
  node.host->peers()->set(2, args[1]);
  report_line(node.address);
  RaftMetaHandle handle(node.group);
  while (true) {
    if (handle.is_meta_leader()) {
      (void)handle.propose(command(&Cmd::set_rotate_node_key, {1, Bytes(32, '1'), true}));
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

TEST(MetaProposerTest, AnyNodeChangesTheStateAndReadsItBack) {
  const ScopedEnv heartbeat("KELBRANT_RAFT_HEARTBEAT_MS", "50");
  const ScopedEnv shortest("KELBRANT_RAFT_ELECTION_MIN_MS", "500");
  const ScopedEnv longest("KELBRANT_RAFT_ELECTION_MAX_MS", "1000");
  const TempDir dir;
  const MetaNode node(2, dir / "2", {0, 2});
  RaftMetaProposer proposer(*node.host);
  EXPECT_EQ(error_text(proposer.propose({})), "meta leader unknown (no redirect target)");
  ChildProcess leader = ChildProcess::call("node_0", {dir / "0", node.address});
  node.host->peers()->set(2, node.address);
  node.host->peers()->set(0, leader.read_line().value());

  // On a busy machine the leadership may be lost at any time, so each step is tried until it is
  // made under node 0.
  RaftMetaHandle handle(node.group);
  const auto under_node_0 = [&](auto step) {
    return eventually([&] {
      if (node.group->is_leader()) (void)node.group->transfer_leader(0);
      return node.group->shared_status().leader_id() == NodeId{0} && step();
    });
  };
  int attempt = 0;
  EXPECT_TRUE(under_node_0([&] {
    const std::string value = std::to_string(++attempt);
    if (!proposer.propose(command(&Cmd::set_set_setting, {"a", value}))) return false;
    EXPECT_EQ(node.read(read_settings)->values.at("a"), value);
    return true;
  }));
  // This one travels signed, with the key that node 0 has installed.
  EXPECT_TRUE(under_node_0([&] {
    return proposer.propose(command(&Cmd::set_rotate_node_key, {2, Bytes(32, '2')})).has_value();
  }));
  EXPECT_EQ(MetaKeyring(node.store).active_key()->id, 2);
  EXPECT_TRUE(under_node_0([&] { return !handle.is_meta_leader() && !handle.propose({}); }));
}

CHILD_MAIN(lone_meta_node) {
  MetaNode node(0, args[0], {0});
  INVARIANT(eventually([&] { return node.host->is_leader(0); }), "a lone voter leads");
  RaftMetaProposer proposer(*node.host);
  if (node.read(read_epoch) == 0) {
    must(proposer.propose(
        command(&Cmd::set_assign_slots, {pb::SlotNamespace::kOwner, {{5, 3}, {5, 4}, {9000, 2}}})));
    must(proposer.propose(command(&Cmd::set_upsert_provider, {pb::Provider{.id = "p"}})));
    must(proposer.propose(command(&Cmd::set_remove_provider, {.provider_id = "p"})));
  }
  const auto slots = node.read(read_slot_map, pb::SlotNamespace::kOwner);
  report_line(fmt::format("epoch {}, slot 5 on {}, {} providers", node.read(read_epoch),
                          slots->shards[5], node.read(read_llm_config)->providers.size()));
  while (true) ::pause();
}

TEST(MetaNodeTest, NothingIsAppliedAgainAfterAKill) {
  const TempDir dir;
  for (int run = 0; run < 4; ++run) {
    ChildProcess node = ChildProcess::call("lone_meta_node", {dir.path()});
    EXPECT_EQ(node.read_line(), "epoch 1, slot 5 on 4, 0 providers");
    node.kill();
  }
}

TEST(MetaKeyringTest, GivesOnlyWholeKeysWithShortIds) {
  TestState state;
  const MetaKeyring keyring(state.store.shared());
  EXPECT_FALSE(keyring.active_key());
  const auto install = [&](uint32_t id, size_t size) {
    state.apply(&Cmd::set_rotate_node_key, {id, Bytes(size, 'k')});
  };
  install(1, 32);
  EXPECT_EQ(keyring.active_key()->id, 1);
  for (const auto& [id, size] : {std::pair(2, 31), {65536, 32}}) {
    install(id, size);
    EXPECT_FALSE(keyring.active_key());
    EXPECT_FALSE(keyring.key_by_id(id));
  }
  EXPECT_EQ(keyring.key_by_id(1)->front(), 'k');
}

}  // namespace
}  // namespace kelbrant::meta
