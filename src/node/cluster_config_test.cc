#include "node/cluster_config.h"

#include <cstdio>
#include <fstream>

#include <sys/stat.h>

#include "base/testing/test.h"
#include "base/text/hex.h"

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

TEST(ClusterConfig, ALoneNodeIsReachedWhereItListens) {
  for (const auto& [listen, address] : {std::pair("0.0.0.0:7000", "http://127.0.0.1:7000"),
                                        {"[::]:7000", "http://127.0.0.1:7000"},
                                        {"10.0.0.5:7000", "http://10.0.0.5:7000"},
                                        {"[::1]:7000", "http://[::1]:7000"}}) {
    ClusterConfig config;
    config.stand_alone(listen);
    EXPECT_EQ(config.peers, (std::vector<Peer>{{0, address}}));
    EXPECT_TRUE(config.names_a_cluster());
    EXPECT_EQ(config.owner_shard_count(), 1);
  }
}

TEST(ClusterConfig, ReadsThePublicKeyOfTheCustodian) {
  const std::string digits(62, '0');
  EXPECT_EQ(must(ClusterConfig::parse_custodian_pubkey("0x" + digits + "Ff")).back(), 0xff);
  EXPECT_EQ(error_text(ClusterConfig::parse_custodian_pubkey("0X" + digits + "ff")),
            "custodian pubkey must be 64 hex chars (32 bytes), got 66");
  EXPECT_EQ(error_text(ClusterConfig::parse_custodian_pubkey("0000000000g0" + digits.substr(10))),
            "custodian pubkey has a non-hex byte at position 5");
}

TEST(ClusterConfig, ReadsTheKeyOfTheCustodian) {
  const TempDir dir;
  const std::string path = dir / "key";
  const auto public_key = [&](std::string_view content, mode_t mode) {
    std::remove(path.c_str());
    std::ofstream(path) << content;
    ::chmod(path.c_str(), mode);
    const auto key = ClusterConfig{.custodian_key = path}.custodian_signing_key();
    return key ? to_hex(ByteView(reinterpret_cast<const char*>((*key)->public_key().data()), 32))
               : key.error().message();
  };
  const std::string seed = "4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6FB";
  const std::string derived = "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c";
  EXPECT_EQ(public_key(seed + "\n", 0600), derived);
  EXPECT_EQ(public_key(*from_hex(seed), 0400), derived);
  EXPECT_EQ(public_key(seed.substr(1) + "\n", 0600),
            "custodian key must be 32 raw bytes or 64 hex chars, got 64 bytes");
  EXPECT_EQ(public_key("x" + seed.substr(1), 0600), "custodian key contains a non-hex character");
  EXPECT_EQ(public_key(seed, 0640), "--custodian-key " + path +
                                        " is group/world-accessible (mode 640); restrict it to "
                                        "0600 (owner-only)");
  ::chmod(path.c_str(), 0600);
  ClusterConfig config{.custodian_key = path,
                       .custodian_pubkey = must(ClusterConfig::parse_custodian_pubkey(derived))};
  EXPECT_OK(config.custodian_signing_key());
  EXPECT_EQ(must(config.custodian_anchor()), config.custodian_pubkey);
  config.custodian_pubkey = authz::Ed25519PublicKey{2};
  EXPECT_EQ(error_text(config.custodian_signing_key()),
            "--custodian-key public key does not match --custodian-pubkey");
  EXPECT_THAT(error_text(config.custodian_anchor()), HasSubstr("is not a valid Ed25519 key"));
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
