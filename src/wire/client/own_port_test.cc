// The client against our own port. Unlike a stock server in the same process, that one does none of
// grpc++'s polling for the client.

#include <thread>

#include "base/testing/test.h"
#include "edge/testing/certificates.h"
#include "edge/testing/test_port.h"
#include "wire/client/channel.h"
#include "wire/pb/memory.h"
#include "wire/pb/query.h"

namespace kelbrant::wire {
namespace {

using namespace std::chrono_literals;
using edge::TestIdentity;
using edge::TestPort;

edge::Routes routes() {
  edge::Routes routes;
  routes.add(pb::QueryService::kGenerate,
             [](edge::Call&, pb::GenerateRequest request) -> CallResult<pb::GenerateResponse> {
               return pb::GenerateResponse{request.user};
             });
  routes.add(pb::MemoryService::kAddDocument,
             [](edge::Call&,
                edge::Reader<pb::AddDocumentChunk>& chunks) -> CallResult<pb::AddDocumentResponse> {
               while (TRY(chunks.next())) {
               }
               return pb::AddDocumentResponse{};
             });
  return routes;
}

TEST(OwnPort, AClientThatIsBusyElsewhereStillAnswersPings) {
  const TestPort port({.timeouts = {.ping_interval = 50ms, .ping_answer = 2s}}, routes());
  auto upload = Channel(port.address()).write(pb::MemoryService::kAddDocument);
  ASSERT_TRUE(upload.send(pb::AddDocumentChunk::data("a")));
  std::this_thread::sleep_for(2500ms);
  ASSERT_OK(upload.finish());
}

TEST(OwnPort, ACallOverTlsSucceedsOnlyIfEachSideTrustsTheOther) {
  const TestIdentity node = TestIdentity::mint("nodes");
  const TestIdentity client = TestIdentity::mint("clients");
  const TestIdentity stranger = TestIdentity::mint("nodes");
  const TestPort port({.tls = edge::TlsConfig{node.chain_pem(), node.key_pem, client.ca_pem}},
                      routes());
  const auto call = [&](const ClientTls& tls) {
    return Channel(port.address(), {.tls = tls}).call(pb::QueryService::kGenerate, {.user = "hi"});
  };
  EXPECT_EQ(must(call({node.ca_pem, client.chain_pem(), client.key_pem})),
            pb::GenerateResponse{"hi"});

  const std::pair<const char*, ClientTls> refused[] = {
      {"another root", {stranger.ca_pem, client.chain_pem(), client.key_pem}},
      {"another name", {node.ca_pem, client.chain_pem(), client.key_pem, "other.example"}},
      {"an unknown client", {node.ca_pem, stranger.chain_pem(), stranger.key_pem}},
      {"a key without a certificate", {node.ca_pem, "", client.key_pem}},
      {"the key of another certificate", {node.ca_pem, client.chain_pem(), stranger.key_pem}},
  };
  for (const auto& [what, tls] : refused) EXPECT_FALSE(call(tls)) << what;
}

}  // namespace
}  // namespace kelbrant::wire
