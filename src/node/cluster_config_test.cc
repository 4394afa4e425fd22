#include "node/cluster_config.h"

#include "base/testing/test.h"

namespace kelbrant::node {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(ClusterConfig, CountsOneShardForEachPeerUnlessTold) {
  ClusterConfig config;
  EXPECT_EQ(config.owner_shard_count(), 1);
  config.peers = {{1, "a"}, {2, "b"}, {3, "c"}};
  EXPECT_EQ(config.owner_shard_count(), 1);
  config.meta_members = {1};
  EXPECT_EQ(config.owner_shard_count(), 3);
  config.owner_shards = 2;
  EXPECT_EQ(config.owner_shard_count(), 2);
}

TEST(ClusterConfig, ReadsThePublicKeyOfTheCustodian) {
  const std::string digits(62, '0');
  EXPECT_EQ(must(ClusterConfig::parse_custodian_pubkey("0x" + digits + "Ff")).back(), 0xff);
  EXPECT_EQ(error_text(ClusterConfig::parse_custodian_pubkey("0X" + digits + "ff")),
            "custodian pubkey must be 64 hex chars (32 bytes), got 66");
  EXPECT_EQ(error_text(ClusterConfig::parse_custodian_pubkey("0000000000g0" + digits.substr(10))),
            "custodian pubkey has a non-hex byte at position 5");
}

TEST(ClusterConfig, ReachesPeersOverTls) {
  const ClusterConfig config{.peers = {{1, "http://a:1"}, {2, "https://b:1"}, {3, "c:1"}}};
  EXPECT_THAT(config.with_https_peers().peers,
              ElementsAre(Peer{1, "https://a:1"}, Peer{2, "https://b:1"}, Peer{3, "https://c:1"}));
}

TEST(ClusterConfig, MintsACertificateForTheNodesAddress) {
  const TempDir dir;
  const ClusterConfig config{
      .node_id = 4, .peers = {{4, "http://10.0.0.4:7000"}}, .tls = AutoTls{.accept_first = true}};
  const auto tls = must(config.node_tls(dir.path()));
  EXPECT_TRUE(std::get<raft::Pinned>(tls->peer_trust).accept_first);
  EXPECT_EQ(must(ClusterConfig().node_tls(dir.path())), nullptr);
}

TEST(ClusterConfig, WantsATrustRootForPeers) {
  ClusterConfig config{.tls = ManualTls{.cert = "no.pem", .key = "no.key"}};
  EXPECT_THAT(error_text(config.node_tls("d")), HasSubstr("tls: read no.pem: "));
  config.peers = {{1, "a:1"}};
  EXPECT_THAT(error_text(config.node_tls("d")), HasSubstr("requires --tls-ca"));
}

}  // namespace
}  // namespace kelbrant::node
