#include "raft/net/transport_service.h"

#include <future>

#include "base/testing/test.h"
#include "raft/codec.h"
#include "raft/net/testing/fixed_keyring.h"
#include "raft/net/testing/test_host.h"
#include "wire/client/channel.h"

namespace kelbrant::raft {
namespace {

constexpr GroupId kGroup = 3;

// A node that leads its groups alone, and knows of a peer that is never there.
class TransportServiceTest : public testing::Test {
 protected:
  void start(TestHostOptions options = {}) {
    options.voters = {1};
    options.peers[2] = "127.0.0.1:1";
    host_.emplace(1, dir_.path(), options);
    channel_.emplace(host_->address());
    for (const GroupId group : kTestGroups) {
      ASSERT_TRUE(eventually([&] { return (*host_)->is_leader(group); }));
    }
  }

  std::string client_write(const pb::ClientWriteReq& request) {
    return error_text(channel_->call(pb::RaftService::kClientWrite, request));
  }
  std::string client_write(GroupId group, pb::RaftCommand command) {
    return client_write({.group = group, .cmd = std::move(command)});
  }

  const TempDir dir_;
  std::optional<TestHost> host_;
  std::optional<wire::Channel> channel_;
};

TEST_F(TransportServiceTest, ForwardedWritesAreAnsweredOnceApplied) {
  start();
  const auto answer = must(channel_->call(pb::RaftService::kClientWrite,
                                          {.group = kGroup, .cmd = text_command(kGroup, "a")}));
  EXPECT_EQ(answer.reply->reply.apply()->effects_applied, 1);
  const auto named = must(
      channel_->call(pb::RaftService::kClientWrite, {.group = 0, .cmd = text_command(0, "b")}));
  EXPECT_NE(named.reply->reply.meta()->reply.ack(), nullptr);
}

TEST_F(TransportServiceTest, AForwardedWriteDoesNotWaitForEver) {
  start();
  (*host_)->peers()->set(1, host_->address());
  std::promise<void> disk_works;
  (*host_)->take_batches(kGroup, [works = disk_works.get_future().share()](const auto&) {
    works.wait();
    return std::nullopt;
  });
  EXPECT_THAT(error_text((*host_)->forward_write(1, kGroup, text_command(kGroup, "a"),
                                                 std::chrono::milliseconds(50))),
              testing::StartsWith("DEADLINE_EXCEEDED: "));
  disk_works.set_value();
}

TEST_F(TransportServiceTest, RefusesWritesThatDoNotFit) {
  start();
  const Index before = (*host_)->get(kGroup)->applied();
  EXPECT_EQ(client_write({.group = kGroup}), "INVALID_ARGUMENT: ClientWrite with no command");
  pb::RaftCommand privileged = text_command(kGroup, "a");
  privileged.cmd.effects()->write_origin = pb::WriteOrigin::kPackInstall;
  EXPECT_EQ(client_write(kGroup, privileged),
            "PERMISSION_DENIED: wire ClientWrite accepts only WRITE_ORIGIN_NORMAL");

  const std::string kFailed = "FAILED_PRECONDITION: ";
  EXPECT_EQ(client_write(9, text_command(9, "a")), kFailed + "group 9 is not hosted on this node");
  EXPECT_EQ(client_write(0, text_command(kGroup, "a")),
            kFailed + "Effects command cannot target a meta group");
  EXPECT_EQ(client_write(kGroup, text_command(0, "a")),
            kFailed + "Meta command cannot target a data group");
  EXPECT_EQ(client_write(kGroup, pb::RaftCommand()),
            kFailed + "Meta command cannot target a data group");
  EXPECT_EQ(client_write(kGroup, text_command(4, "a")), kFailed + "batch routed to wrong shard");
  EXPECT_EQ((*host_)->get(kGroup)->applied(), before);
}

TEST_F(TransportServiceTest, DeliversToWhoeverIsThere) {
  start();
  const core::Message vote{.type = core::MessageType::kHeartbeatReply, .from = 2, .to = 1};
  for (const GroupId group : {kGroup, GroupId{9}}) {
    EXPECT_OK(
        channel_->call(pb::RaftService::kDeliver, {.group_id = group, .payload = encode(vote)}));
  }
  EXPECT_THAT(error_text(channel_->call(pb::RaftService::kDeliver, {.payload = "\xff"})),
              testing::StartsWith("INVALID_ARGUMENT: undecodable raft message: "));
}

TEST_F(TransportServiceTest, StreamsStagedImagesAndNothingElse) {
  start();
  const auto staged = must(SnapshotStore::open(dir_ / "raft/snapshots"));
  const Bytes image(5 << 19, 'x');
  const auto descriptor = must(staged->create(9, {1, 1}, [&](const std::string& path) {
    return in_context("write", FileSystem::real().replace_file(path, path + ".tmp", image));
  }));

  auto chunks =
      channel_->read(pb::RaftService::kFetchSnapshot, {.snapshot_id = descriptor.snapshot_id});
  std::vector<size_t> sizes;
  while (const auto chunk = must(chunks.next())) sizes.push_back(chunk->data.size());
  EXPECT_THAT(sizes, testing::ElementsAre(1 << 20, 1 << 20, 1 << 19));

  EXPECT_EQ(
      error_text(
          channel_->read(pb::RaftService::kFetchSnapshot, {.snapshot_id = "../../tls/node.key"})
              .next()),
      "NOT_FOUND: snapshot \"../../tls/node.key\" is not staged");
}

TEST_F(TransportServiceTest, OnlyTheLeaderTakesWrites) {
  host_.emplace(1, dir_.path(), TestHostOptions{.voters = {1, 2}, .peers = {{2, "127.0.0.1:1"}}});
  channel_.emplace(host_->address());
  for (const GroupId group : kTestGroups) {
    EXPECT_EQ(client_write(group, text_command(group, "a")), "UNAVAILABLE: not leader");
  }
}

TEST_F(TransportServiceTest, ANodeWithoutPeersServesNobody) {
  host_.emplace(1, dir_.path(), TestHostOptions{.voters = {1}, .peers = {{1, "127.0.0.1:1"}}});
  channel_.emplace(host_->address());
  EXPECT_EQ(client_write(kGroup, text_command(kGroup, "a")),
            "PERMISSION_DENIED: this node has no peers");

  // But it hears who takes it for a member.
  for (const std::string known_as : {"2", "1"}) {
    EXPECT_FALSE((*host_)->raft_transport_service()->is_taken_for_member());
    EXPECT_FALSE(channel_->call(pb::RaftService::kDeliver, {},
                                {.metadata = {{std::string(kMemberHeader), known_as}}}));
  }
  EXPECT_TRUE((*host_)->raft_transport_service()->is_taken_for_member());
}

TEST_F(TransportServiceTest, KeyRotationsAreAlwaysSigned) {
  start();
  pb::MetaCommand rotation;
  rotation.cmd.set_rotate_node_key({.key_id = 2, .key = Bytes(32, 'k')});
  pb::ClientWriteReq request{.group = 0, .cmd = pb::RaftCommand::meta(rotation)};
  EXPECT_EQ(client_write(request),
            "UNAUTHENTICATED: wire key rotation requires the existing cluster capability");
  EXPECT_EQ(error_text((*host_)->authenticate_client_write_request(1, request)),
            "UNAVAILABLE: key rotation forwarding requires a live meta keyring");

  (*host_)->peers()->set(1, host_->address());
  (*host_)->install_internal_rpc_keyring(std::make_shared<FixedKeyring>());
  EXPECT_EQ(client_write(request),
            "UNAUTHENTICATED: key rotation requires the existing cluster capability");
  must((*host_)->authenticate_client_write_request(1, request));
  EXPECT_EQ(client_write(request), kNoError);
  EXPECT_EQ(client_write(request),
            "UNAUTHENTICATED: internal RPC authentication nonce was replayed");
}

TEST_F(TransportServiceTest, AGatedPlaintextPortTakesOnlySignedWrites) {
  start({.gated_plaintext = true});
  (*host_)->peers()->set(1, host_->address());
  const auto forward = [&] {
    return error_text((*host_)->forward_write(1, kGroup, text_command(kGroup, "a")));
  };
  const std::string kRefusal = "UNAUTHENTICATED: forwarded writes require the cluster capability";
  EXPECT_EQ(client_write(kGroup, text_command(kGroup, "a")), kRefusal);
  EXPECT_EQ(forward(), "UNAVAILABLE: forwarding a write requires a live meta keyring");
  (*host_)->install_internal_rpc_keyring(std::make_shared<FixedKeyring>());
  EXPECT_EQ(client_write(kGroup, text_command(kGroup, "a")), kRefusal);
  EXPECT_EQ(forward(), kNoError);
}

}  // namespace
}  // namespace kelbrant::raft
