// Nodes behind the real gate, and callers with tokens of their own.

#include <future>

#include "authz/testing/plain_call.h"
#include "service/caller_credentials.h"
#include "service/testing/guard.h"

namespace kelbrant::service {
namespace {

using authz::Asking;
using authz::Grant;
using testing::HasSubstr;

TEST(GatedNode, AnAgentPutsItsGrantAndWorks) {
  const Guard guard;
  const TempDir dir;
  const TestNode node(dir.path(), {.delegations = guard.delegations, .gate = guard.gate});
  const Bytes grant = Grant{.from = kCustodian, .to = kAgent}.sign();
  const auto as = [&](std::string command) {
    return caller(Asking{.by = kAgent, .command = std::move(command), .proofs = {grant}}.sign());
  };
  const pb::AddEpisodeRequest turn{.group_id = "alpha", .session_id = "s", .content = "hello"};
  EXPECT_THAT(error_text(node.call(pb::MemoryService::kAddEpisode, turn)),
              HasSubstr("UNAUTHENTICATED: missing "));
  EXPECT_THAT(
      error_text(node.call(pb::MemoryService::kAddEpisode, turn, as("/memory/write/episode"))),
      HasSubstr("FAILED_PRECONDITION: MissingDelegations: "));

  const pb::DelegationEnvelope envelope = stored(grant);
  const auto put = must(node.call(pb::DelegationService::kPut, {{envelope, envelope}}));
  EXPECT_THAT(put.stored_cids, testing::ElementsAre(envelope.cid, envelope.cid));
  const auto got =
      must(node.call(pb::DelegationService::kGet, {{"unknown", envelope.cid, Bytes(5000, 'x')}}));
  ASSERT_EQ(got.delegations.size(), 1);
  EXPECT_EQ(got.delegations[0].envelope, grant);

  must(node.call(pb::MemoryService::kAddEpisode, turn, as("/memory/write/episode")));
  EXPECT_THAT(error_text(node.call(pb::MemoryService::kAddEpisode, {.group_id = "beta"},
                                   as("/memory/write/episode"))),
              HasSubstr("PERMISSION_DENIED: "));

  // To read by a script any right will do, but not to write.
  const std::string create =
      "CREATE (:Mark {uuid: '00000000-0000-4000-8000-000000000001', group_id: 'alpha'})";
  for (const std::string command :
       {"/memory/search", "/memory/write/episode", "/memory/goal/write"}) {
    EXPECT_EQ(error_text(node.cypher(create, {}, as(command))),
              "PERMISSION_DENIED: invocation command " + command +
                  " does not authorize this RPC (requires /memory/write)");
  }
  EXPECT_THAT(error_text(node.cypher("RETURN", {}, as("/memory/search"))),
              HasSubstr("INVALID_ARGUMENT: line 1, col "));
  must(node.cypher(create, {}, as("/memory/write")));
  EXPECT_EQ(must(node.cypher("MATCH (n:Mark) RETURN n.group_id", {}, as("/memory/search"))).size(),
            1);
}

// A node that asks others in a caller's name brings the caller's delegations along.
TEST(GatedNode, GetsFromItsPeersWhatTheyMiss) {
  const Guard here, there, elsewhere;
  const Bytes root = Grant{.from = kCustodian, .to = kOperator}.sign();
  const Bytes leaf = Grant{.from = kOperator, .to = kAgent}.sign();
  must(here.delegations->put({{stored(root), stored(leaf)}}));
  constexpr auto kMethod = pb::MemoryService::kListGoals;
  authz::PlainCall call(
      kMethod.path, Asking{.by = kAgent, .command = "/memory/goal", .proofs = {root, leaf}}.sign());
  must(here.gate->admit(call));
  const CallerCredentials credentials(call);
  const pb::ListGoalsRequest request{.group_id = "alpha"};
  const TempDir dir;
  {
    const TestNode peer(dir / "there", {.delegations = there.delegations, .gate = there.gate});
    int requests = 0;
    const auto ask = [&] {
      return error_text(credentials.ask(peer.channel(), {}, [&](const wire::CallOptions& options) {
        ++requests;
        return peer.channel().call(kMethod, request, options);
      }));
    };
    EXPECT_EQ(ask(), kNoError);
    EXPECT_EQ(requests, 2);
    EXPECT_EQ(ask(), kNoError);
    EXPECT_EQ(requests, 3);
  }
  const TestNode peer(dir / "elsewhere",
                      {.delegations = elsewhere.delegations, .gate = elsewhere.gate});
  std::promise<std::string> outcome;
  credentials.ask_async(peer.channel(), kMethod, request, {},
                        [&](const auto& reply) { outcome.set_value(error_text(reply)); });
  EXPECT_EQ(outcome.get_future().get(), kNoError);
}

}  // namespace
}  // namespace kelbrant::service
