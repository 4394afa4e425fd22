#include "raft/net/peer_pins.h"

#include <thread>

#include <sys/resource.h>

#include "base/testing/test.h"
#include "edge/testing/certificates.h"
#include "raft/net/testing/test_host.h"
#include "wire/client/channel.h"

namespace kelbrant::raft {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

enum class AcceptFirst : bool { kNo, kYes };

class PeerPinsTest : public testing::Test {
 protected:
  std::shared_ptr<const NodeTls> tls(NodeId node, AcceptFirst accept_first) {
    return must(NodeTls::load_or_mint_auto(tls_dir(node), "node", default_sans({}, {}),
                                           accept_first == AcceptFirst::kYes));
  }
  std::string tls_dir(NodeId node) const { return dir_ / std::to_string(node) + "/tls"; }
  std::vector<std::string> pins(NodeId node) const {
    return must(FileSystem::real().list(tls_dir(node) + "/peers"));
  }

  // Leads its groups alone.
  std::unique_ptr<TestHost> start(NodeId node, std::shared_ptr<const NodeTls> tls,
                                  PeerDirectory::Addresses peers) {
    auto host = std::make_unique<TestHost>(
        node, dir_ / std::to_string(node),
        TestHostOptions{.voters = {node}, .tls = std::move(tls), .peers = std::move(peers)});
    EXPECT_TRUE(eventually([&] { return (*host)->is_leader(3); }));
    return host;
  }

  const TempDir dir_;
};

TEST_F(PeerPinsTest, StrangersReachNoMethodAndAreNeverPinned) {
  const auto own = tls(1, AcceptFirst::kYes);
  const auto host = start(1, own, {{2, "127.0.0.1:1"}});
  const edge::TestIdentity stranger = edge::TestIdentity::mint("stranger");
  for (const bool has_certificate : {false, true}) {
    wire::ClientTls client{.trusted_roots = *own->ca_pem};
    if (has_certificate) {
      client.certificate_chain = stranger.chain_pem();
      client.private_key = stranger.key_pem;
    }
    const wire::Channel channel(host->address(), {.tls = client});
    const std::string kRefusal =
        "UNAUTHENTICATED: dod raft transport requires a verified peer TLS certificate";
    EXPECT_EQ(error_text(channel.call(pb::RaftService::kDeliver, {})), kRefusal);
    EXPECT_EQ(error_text(channel.call(pb::RaftService::kClientWrite, {})), kRefusal);
    EXPECT_EQ(error_text(channel.read(pb::RaftService::kFetchSnapshot, {}).next()), kRefusal);
  }
  EXPECT_THAT(pins(1), IsEmpty());
}

TEST_F(PeerPinsTest, NodesOfTheDirectoryPinEachOther) {
  const auto one = start(1, tls(1, AcceptFirst::kYes), {});
  const auto two = start(2, tls(2, AcceptFirst::kYes), {{1, one->address()}});
  const auto forward = [&] {
    return (*two)->forward_write(1, 3, text_command(3, "a")).has_value();
  };
  EXPECT_FALSE(forward());
  EXPECT_THAT(pins(1), IsEmpty());
  (*one)->peers()->set(2, two->address());
  EXPECT_TRUE(eventually(forward));
  EXPECT_THAT(pins(1), SizeIs(1));
  EXPECT_THAT(pins(2), SizeIs(1));
}

TEST_F(PeerPinsTest, WithoutAcceptFirstTheOperatorPlacesThePins) {
  const auto theirs = tls(2, AcceptFirst::kNo);
  const auto two = start(2, theirs, {});
  const auto one = start(1, tls(1, AcceptFirst::kNo), {});
  const HostPort peer = must(host_port(two->address()));
  const std::string pin = tls_dir(1) + "/peers/" + pin_file_name(peer);
  const auto fails_with = [&](std::string_view reason) {
    return eventually([&] {
      return error_text((*one)->channels()->channel(2, two->address(), Purpose::kCalls)) == reason;
    });
  };
  EXPECT_TRUE(fails_with("tls: no pinned certificate for peer " + two->address() +
                         "; start with --tls-accept-first to pin it on first join, or pre-place "
                         "its CA PEM at " +
                         pin));
  // An empty file must not stand for the roots of the system.
  must(write_pem_file(pin, "", 0644));
  EXPECT_TRUE(fails_with("tls: read " + pin + ": it holds no certificate"));
  must(write_pem_file(pin, *theirs->ca_pem, 0644));
  EXPECT_TRUE(fails_with(kNoError));
}

// As when it has lost its disk, or another machine has its address now.
TEST_F(PeerPinsTest, APeerComesBackWithANewCertificateOnceItsPinIsReplaced) {
  const auto own = tls(1, AcceptFirst::kNo);
  auto two = start(2, tls(2, AcceptFirst::kNo), {});
  const auto one = start(1, own, {{2, two->address()}});
  (*two)->peers()->set(1, one->address());
  const auto place = [](const std::string& dir, const TestHost& of, const std::string& pem) {
    must(write_pem_file(dir + "/peers/" + pin_file_name(must(host_port(of.address()))), pem, 0644));
  };
  const auto forward = [&] {
    return (*one)->forward_write(2, 3, text_command(3, "a")).has_value();
  };
  place(tls_dir(1), *two, *tls(2, AcceptFirst::kNo)->ca_pem);
  place(tls_dir(2), *one, *own->ca_pem);
  ASSERT_TRUE(eventually(forward));

  const auto renewed = must(NodeTls::load_or_mint_auto(dir_ / "new", "node", default_sans({}, {}),
                                                       /*accept_first=*/false));
  place(tls_dir(2), *one, *renewed->ca_pem);
  EXPECT_TRUE(eventually([&] { return !forward(); }));
  place(tls_dir(2), *one, *own->ca_pem);
  EXPECT_TRUE(eventually(forward));

  place(tls_dir(1), *two, *renewed->ca_pem);
  EXPECT_TRUE(eventually([&] { return !forward(); }));
  place(tls_dir(1), *two, *tls(2, AcceptFirst::kNo)->ca_pem);
  EXPECT_TRUE(eventually(forward));
}

TEST_F(PeerPinsTest, ANodeWithoutDescriptorsGoesOnTrustingItsPeers) {
  const auto own = tls(1, AcceptFirst::kNo);
  const HostPort peer{"127.0.0.1", 1};
  const Pinned where{.pin_dir = tls_dir(1) + "/peers"};
  must(write_pem_file(where.pin_dir + '/' + pin_file_name(peer), *own->ca_pem, 0644));
  PeerPins pins(where, 1,
                std::make_shared<PeerDirectory>(PeerDirectory::Addresses{{2, peer.target()}}));
  ASSERT_TRUE(eventually([&] { return pins.root(peer).value_or(fail(Failure{})).has_value(); }));

  const uint64_t version = pins.version();
  rlimit descriptors{};
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &descriptors), 0);
  const rlimit none{.rlim_cur = 0, .rlim_max = descriptors.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
  std::this_thread::sleep_for(PeerPins::kRetryInterval * 5 / 4);
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &descriptors), 0);
  EXPECT_EQ(pins.version(), version);
}

TEST(PeerPins, NamesTheFileAfterTheAddress) {
  EXPECT_EQ(pin_file_name({"fe80::1", 7443}), "fe80__1_7443.pem");
  EXPECT_EQ(pin_file_name({"10.0.0.7", 7000}), "10.0.0.7_7000.pem");
  EXPECT_EQ(pin_file_name({"nöde", 1}), "n_de_1.pem");
}

}  // namespace
}  // namespace kelbrant::raft
