#include "raft/net/internal_auth.h"

#include "base/testing/manual_clock.h"
#include "base/testing/test.h"

namespace kelbrant::raft {
namespace {

using namespace std::chrono_literals;

constexpr NodeId kHere = 1;

struct TestKeyring final : InternalRpcKeyring {
  std::optional<KeyringKey> active_key() const override {
    if (keys.empty()) return std::nullopt;
    return KeyringKey{keys.rbegin()->first, keys.rbegin()->second};
  }
  std::optional<Blake3Key> key_by_id(uint32_t key_id) const override {
    const auto found = keys.find(key_id);
    return found == keys.end() ? std::nullopt : std::optional(found->second);
  }

  std::map<uint32_t, Blake3Key> keys;
};

class InternalAuthTest : public testing::Test {
 protected:
  pb::PackSourceReadReq signed_read(NodeId target = kHere) {
    pb::PackSourceReadReq request{.group = 3, .pack_scope_id = 7, .max_bytes = 100};
    must(auth_.sign(target, request));
    return request;
  }

  ManualClock clock_;
  std::shared_ptr<TestKeyring> keyring_ = [] {
    auto keyring = std::make_shared<TestKeyring>();
    keyring->keys[5] = {1, 2, 3};
    return keyring;
  }();
  InternalRpcAuthenticator auth_{
      kHere, std::make_shared<PeerDirectory>(PeerDirectory::Addresses{{1, "a:1"}, {2, "b:1"}}),
      keyring_, 3, clock_};
};

TEST_F(InternalAuthTest, AcceptsARequestOnce) {
  const pb::PackSourceReadReq request = signed_read();
  EXPECT_OK(auth_.verify(request));
  EXPECT_EQ(auth_.verify(request),
            fail(edge::unauthenticated("internal RPC authentication nonce was replayed")));
}

TEST_F(InternalAuthTest, AcceptsRequestsOfTheLastMinute) {
  const std::pair<std::chrono::seconds, bool> cases[] = {
      {61s, false}, {60s, true}, {-4s, true}, {-6s, false}};
  for (const auto& [age, accepted] : cases) {
    const pb::PackSourceReadReq request = signed_read();
    clock_.advance(age);
    EXPECT_EQ(auth_.verify(request).has_value(), accepted) << age.count();
    clock_.advance(2min);
  }
}

TEST_F(InternalAuthTest, ForgetsNoncesOnlyWhenTheyHaveExpired) {
  const pb::PackSourceReadReq first = signed_read();
  must(auth_.verify(first));
  clock_.advance(30s);
  for (int i = 0; i < 2; ++i) must(auth_.verify(signed_read()));
  EXPECT_EQ(auth_.verify(signed_read()),
            fail(edge::resource_exhausted("internal RPC authentication replay cache is full")));
  clock_.advance(30s);
  EXPECT_EQ(auth_.verify(first),
            fail(edge::unauthenticated("internal RPC authentication nonce was replayed")));
  clock_.advance(1ms);
  EXPECT_OK(auth_.verify(signed_read()));
}

TEST_F(InternalAuthTest, CoversWhatTheRequestAsksFor) {
  constexpr auto kInvalid = "UNAUTHENTICATED: internal RPC authentication tag is invalid";
  pb::PackSourceReadReq read = signed_read();
  read.max_bytes = 101;
  EXPECT_EQ(error_text(auth_.verify(read)), kInvalid);
  read.max_bytes = 100;
  read.auth->caller_node_id = 9;
  EXPECT_OK(auth_.verify(read));

  // The same fields in another kind of request.
  pb::PackArtifactReadReq artifact{.group = 3};
  artifact.auth = signed_read().auth;
  EXPECT_EQ(error_text(auth_.verify(artifact)), kInvalid);

  pb::ClientWriteReq write{.cmd = pb::RaftCommand::effects({.shard_id = 3})};
  must(auth_.sign(kHere, write));
  write.cmd->cmd.effects()->shard_id = 4;
  EXPECT_EQ(error_text(auth_.verify(write)), kInvalid);
  write.cmd->cmd.effects()->shard_id = 3;
  EXPECT_OK(auth_.verify(write));
}

TEST_F(InternalAuthTest, FollowsTheKeyRing) {
  const pb::PackSourceReadReq request = signed_read();
  keyring_->keys[6] = {9};
  EXPECT_OK(auth_.verify(request));
  const pb::PackSourceReadReq newer = signed_read();
  EXPECT_EQ(newer.auth->key_id, 6);
  keyring_->keys.clear();
  EXPECT_EQ(auth_.verify(newer),
            fail(edge::unauthenticated("internal RPC authentication key is unknown")));
  pb::PackSourceReadReq unsigned_read;
  EXPECT_EQ(auth_.sign(kHere, unsigned_read),
            fail(edge::unavailable("internal RPC authentication keyring is not ready")));
}

TEST_F(InternalAuthTest, ServesOnlyItsOwnNode) {
  EXPECT_EQ(auth_.verify(signed_read(2)),
            fail(edge::unauthenticated("internal RPC authentication targets another node")));
  EXPECT_EQ(auth_.verify(pb::PackSourceReadReq()),
            fail(edge::unauthenticated("Pack source peer authentication is required")));
  pb::PackSourceReadReq stray;
  EXPECT_EQ(auth_.sign(3, stray),
            fail(edge::failed_precondition("internal RPC target is not a known cluster node")));
}

}  // namespace
}  // namespace kelbrant::raft
