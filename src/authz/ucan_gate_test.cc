#include "authz/ucan_gate.h"

#include <google/protobuf/descriptor.pb.h>

#include "authz/proofs/proof_chain.h"
#include "authz/proofs/verified_invocation.h"
#include "authz/testing/plain_call.h"
#include "authz/testing/tokens.h"
#include "authz/visibility.h"
#include "base/random.h"
#include "base/testing/manual_clock.h"
#include "base/testing/test.h"
#include "base/text/base64.h"
#include "edge/testing/raw_http2.h"
#include "edge/testing/test_port.h"
#include "meta/rows.h"
#include "storage/testing/test_store.h"
#include "wire/descriptor_set.h"

namespace kelbrant::authz {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

constexpr uint8_t kCustodian = 1, kOperator = 2, kAgent = 3, kStranger = 4;
constexpr uint64_t kNow = 1'700'000'000;  // of the clock, in seconds

std::string method(std::string_view name) { return "/kelbrant.v1." + std::string(name); }

class UcanGateTest : public testing::Test {
 protected:
  Bytes put(const Bytes& envelope) const {
    must(delegations->put(
        {{pb::DelegationEnvelope{delegation_cid(envelope).to_bytes(), envelope}}}));
    return envelope;
  }

  void revoke(const Bytes& envelope) {
    rivize::Txn txn = store->begin();
    must(meta::write_revocation(txn, store, delegation_cid(envelope).to_bytes(), {}));
    must(txn.commit());
  }

  std::string ask(ByteView invocation, std::string_view name = "QueryService/Search") const {
    PlainCall call(method(name), invocation);
    return error_text(gate->admit(call));
  }

  storage::TestStore store;  // of a shard and of the meta group at once
  ManualClock clock;
  const std::shared_ptr<DelegationStore> delegations =
      std::make_shared<DelegationStore>(store.shared());
  const std::shared_ptr<MetaRevocations> revocations =
      std::make_shared<MetaRevocations>(store.shared());
  const std::shared_ptr<UcanGate> gate =
      std::make_shared<UcanGate>(delegations, key_of(kCustodian).public_key(), revocations, clock);

  const Bytes grant = put(Grant{.from = kCustodian, .to = kAgent}.sign());
};

// What clients see and match on. Each text is the same in both dialects.
TEST_F(UcanGateTest, RefusesWithFixedTexts) {
  const Bytes good = Asking{.by = kAgent, .proofs = {grant}}.sign();
  const Bytes unsent = Grant{.from = kCustodian, .to = kAgent, .nonce = {1}}.sign();
  const Bytes unsent_too = Grant{.from = kCustodian, .to = kAgent, .nonce = {2}}.sign();
  const auto name = [](const Bytes& envelope) { return delegation_cid(envelope).to_text(); };
  Bytes forged = good;
  forged[10] ^= 1;  // inside the signature
  const Bytes self_made = put(Grant{.from = kAgent, .to = kAgent}.sign());
  const auto by_others_key = [&] {
    Bytes changed = Grant{.from = kCustodian, .to = kAgent, .nonce = {3}}.sign();
    changed[10] ^= 1;
    return put(changed);
  }();
  const Bytes expired =
      put(Grant{.from = kCustodian, .to = kAgent, .expires_s = kNow - 1, .nonce = {4}}.sign());
  const Bytes revoked = put(Grant{.from = kCustodian, .to = kAgent, .nonce = {5}}.sign());
  revoke(revoked);
  const Bytes revoked_and_expired =
      put(Grant{.from = kCustodian, .to = kAgent, .expires_s = kNow - 1, .nonce = {6}}.sign());
  revoke(revoked_and_expired);

  const auto with = [](const Bytes& proof) {
    return Asking{.by = kAgent, .proofs = {proof}}.sign();
  };
  const struct {
    std::optional<Bytes> invocation;
    std::string status;
  } cases[] = {
      {std::nullopt, "16 missing ucan-invocation-bin metadata"},
      {"", "16 malformed UCAN envelope: DAG-CBOR, byte 0: the value is cut off"},
      {forged, "16 envelope signature verification failed"},
      {Asking{.by = kAgent, .command = "/memory/write", .proofs = {grant}}.sign(),
       "7 invocation command /memory/write does not authorize this RPC (requires "
       "/memory/search)"},
      {Asking{.by = kAgent, .proofs = {unsent, grant, unsent_too}}.sign(),
       "9 MissingDelegations: " + name(unsent) + "," + name(unsent_too)},
      {with(by_others_key), "16 envelope signature verification failed"},
      {with(self_made), "7 proof chain is not rooted in the cluster custodian key"},
      {Asking{.by = kAgent}.sign(), "7 proof chain is not rooted in the cluster custodian key"},
      {Asking{.by = kStranger, .proofs = {grant}}.sign(),
       "7 structural check failed: invalid proof issuer chain"},
      {with(expired), "9 link expired: now_ms=1700000000000 > exp_ms=1699999999000"},
      {with(revoked_and_expired), "9 link expired: now_ms=1700000000000 > exp_ms=1699999999000"},
      {with(revoked), "7 delegation " + name(revoked) + " is revoked"},
      {good, "12"}};

  const edge::TestPort port({.gate = gate});
  edge::RawHttp2 client(port.address());
  for (const auto& [invocation, status] : cases) {
    edge::HeaderMap headers;
    if (invocation) headers[std::string(kInvocationKey)] = to_base64(*invocation);
    const std::string path = method("QueryService/Search");
    EXPECT_EQ(client.call(path, "", headers).status(), status);
    headers["content-type"] = "application/grpc-web+proto";
    const std::string code = status.substr(0, status.find(' '));
    const Bytes web = client.call(path, "", headers).body;
    EXPECT_THAT(web, HasSubstr("grpc-status:" + code + "\r\n"));
    if (status != code) {
      EXPECT_THAT(web, HasSubstr("grpc-message:" + status.substr(code.size() + 1) + "\r\n"));
    }
  }
  EXPECT_EQ(client.call(method("QueryService/Search"), "", {{"ucan-invocation-bin", "!"}}).status(),
            "16 invalid ucan-invocation-bin encoding");
}

// A new method that is missing from the table in method_commands.cc would be open to everybody.
TEST_F(UcanGateTest, GuardsEveryMethodOfTheSchemaButThoseOfFourServices) {
  google::protobuf::FileDescriptorSet schema;
  ASSERT_TRUE(schema.ParseFromString(std::string(wire::descriptor_set())));
  std::set<std::string> open;
  size_t guarded = 0;
  for (const auto& file : schema.file()) {
    for (const auto& service : file.service()) {
      for (const auto& rpc : service.method()) {
        const std::string path = method(service.name() + '/' + rpc.name());
        if (gate->guards(path)) {
          ++guarded;
        } else {
          open.insert(service.name());
        }
      }
    }
  }
  EXPECT_THAT(open, testing::UnorderedElementsAre("DelegationService", "InferenceService",
                                                  "MetaService", "RaftService"));
  EXPECT_GE(guarded, 90);

  EXPECT_TRUE(gate->guards(method("AdminService/Unknown")));
  EXPECT_TRUE(gate->guards(method("AdminService/a/b")));
  for (const std::string_view path :
       {"/", "", "/kelbrant.v1.AdminService/", "/kelbrant.v1.QueryService/Unknown",
        "/kelbrant.v1.QueryService/Search/", "/kelbrant.v1.QueryService/search",
        "/kelbrant.v2.QueryService/Search", "kelbrant.v1.QueryService/Search"}) {
    EXPECT_FALSE(gate->guards(path)) << path;
  }
}

TEST_F(UcanGateTest, ACommandCoversWhatLiesBelowIt) {
  const Bytes all =
      put(Grant{.from = kCustodian, .to = kAgent, .subject = {}, .command = "/"}.sign());
  const struct {
    std::string command;
    std::string_view method;
    bool passes;
  } cases[] = {{"/memory/write/episode", "MemoryService/AddEpisode", true},
               {"/memory/write/episode", "MemoryService/CreateSession", true},
               {"/memory/write/episode", "QueryService/ExecuteCypher", true},
               {"/memory", "MemoryService/AddEpisode", false},
               {"/", "MemoryService/AddEpisode", false},
               {"/memoryx", "QueryService/ExecuteCypher", false},
               {"/admin/logs", "LogService/ClearLogs", true},
               {"/admin/logs", "AdminInspectService/GetClusterStatus", true},
               {"/admin/logs", "AdminService/ListReviewers", true},
               {"/admin/logs", "AdminService/WipeData", false},
               {"/admin/logs", "AdminService/Unknown", false},
               {"/admin/logsx", "LogService/ClearLogs", false},
               {"/admin", "AdminService/WipeData", true},
               {"/admin", "AdminService/Revoke", false}};
  for (const auto& [command, name, passes] : cases) {
    const std::string outcome = ask(Asking{.by = kAgent,
                                           .command = command,
                                           .proofs = {all},
                                           .subject = KelbrantDid::of_group(uint64_t{0})}
                                        .sign(),
                                    name);
    if (passes) {
      EXPECT_EQ(outcome, kNoError) << command << ' ' << name;
    } else {
      EXPECT_THAT(outcome, HasSubstr("does not authorize this RPC")) << command << ' ' << name;
    }
  }
}

TEST_F(UcanGateTest, NoRightReachesFurtherThanItsSubject) {
  const Cid pack{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'a')};
  const Cbor::Map pinned_to = Cbor::Map({{"pack_cid", Cbor::ByteString{pack.to_bytes()}}});
  const Bytes group = put(Grant{.from = kCustodian, .to = kAgent, .command = "/"}.sign());
  const Bytes pinned =
      put(Grant{.from = kCustodian, .to = kAgent, .command = "/", .policy = {pack_cid_eq(pack)}}
              .sign());
  const struct {
    Bytes proof;
    std::string command;
    std::string_view method;
    std::string_view problem;
  } cases[] = {
      {group, "/memory/search", "QueryService/Search", kNoError},
      {group, "/admin", "AdminService/WipeData", "/admin concerns the whole cluster"},
      {group, "/admin/logs", "LogService/GetLogs", "/admin concerns the whole cluster"},
      {group, "/inference/generate", "QueryService/Generate", "concerns the whole cluster"},
      {pinned, "/memory/pack/read", "PackService/GetPack", kNoError},
      {pinned, "/memory/search", "QueryService/Search", "is good only for the methods about packs"},
      {pinned, "/memory", "QueryService/ExecuteCypher", "is good only for the methods about packs"},
  };
  for (const auto& [proof, command, name, problem] : cases) {
    const Asking asking{
        .by = kAgent, .command = command, .proofs = {proof}, .arguments = pinned_to};
    EXPECT_THAT(ask(asking.sign(), name), HasSubstr(problem)) << name;
  }
}

// The number of a group is the hash of its name, so two groups may have the same one.
TEST_F(UcanGateTest, ASignedNameIsTheOnlyOneThatCounts) {
  const auto named = [&](uint8_t from, uint8_t to, std::string_view name) {
    return put(build_delegation(key_of(from), did_of(to), KelbrantDid::of_group("alpha"),
                                Command::of("/memory"), {}, {}, {}, name));
  };
  const auto covers_alpha = [&](const Asking& asking) -> std::string {
    PlainCall call(method("QueryService/Search"), asking.sign());
    if (const auto admitted = gate->admit(call); !admitted) return admitted.error().text;
    return call.attachment<VisibilityFilter>()->covers_group("alpha") ? "yes" : "no";
  };
  const Bytes alpha = named(kCustodian, kOperator, "alpha");
  const Bytes beta = named(kOperator, kAgent, "beta");
  const Bytes on = put(Grant{.from = kOperator, .to = kAgent}.sign());
  EXPECT_EQ(covers_alpha({.by = kAgent, .proofs = {alpha, on}}), "yes");
  EXPECT_EQ(covers_alpha({.by = kAgent, .proofs = {named(kCustodian, kAgent, "beta")}}), "no");
  EXPECT_EQ(covers_alpha({.by = kAgent, .proofs = {alpha, beta}}),
            "structural check failed: proofs name different groups");
}

TEST_F(UcanGateTest, AChainLeadsFromTheCustodianToTheCaller) {
  const auto group = [](std::string_view name) { return KelbrantDid::of_group(name); };
  const Bytes root = put(Grant{.from = kCustodian, .to = kOperator}.sign());
  const Bytes narrow =
      put(Grant{.from = kOperator, .to = kAgent, .command = "/memory/search"}.sign());
  const Bytes other_group =
      put(Grant{.from = kOperator, .to = kAgent, .subject = group("beta")}.sign());
  const Bytes any_group = put(Grant{.from = kOperator, .to = kAgent, .subject = {}}.sign());
  const Bytes early = put(Grant{.from = kCustodian, .to = kAgent, .nonce = {1}}.sign());
  const struct {
    Asking asking;
    std::string problem;
  } cases[] = {
      {{.proofs = {root, narrow}}, std::string(kNoError)},
      {{.proofs = {root, any_group}}, std::string(kNoError)},
      {{.proofs = {narrow, root}}, "not rooted"},
      {{.proofs = {narrow}}, "not rooted"},
      {{.proofs = {root}}, "invalid proof issuer chain"},
      {{.proofs = {root, other_group}}, "subject not allowed by proof"},
      {{.proofs = {root, any_group}, .subject = group("beta")}, "subject not allowed by proof"},
      {{.command = "/memory/search", .proofs = {root, grant}}, "invalid proof issuer chain"},
      {{.proofs = {early, early}}, "invalid proof issuer chain"}};
  for (const auto& [asking, problem] : cases) {
    Asking by_agent = asking;
    by_agent.by = kAgent;
    EXPECT_THAT(ask(by_agent.sign()), HasSubstr(problem));
  }
  EXPECT_EQ(ask(Asking{.by = kAgent, .command = "/memory/goal", .proofs = {root, narrow}}.sign(),
                "MemoryService/ListGoals"),
            "PERMISSION_DENIED: structural check failed: command mismatch: expected "
            "Command([\"memory\", \"search\"]), found Command([\"memory\", \"goal\"])");
}

// If the gate read on, a stranger could make it decode megabytes for a call that it refuses anyway.
TEST_F(UcanGateTest, TheFirstMisfitEndsAChain) {
  const Bytes root = put(Grant{.from = kCustodian, .to = kOperator}.sign());
  const Bytes stray = put(Grant{.from = kStranger, .to = kStranger}.sign());
  const Bytes unreadable = Grant{.from = kOperator, .to = kAgent}.sign();
  store.put(storage::Cf::kDelegations,
            storage::keys::delegation_key(0, delegation_cid(unreadable).to_bytes()), "x");
  const auto refusal = [&](const std::vector<Bytes>& proofs) {
    return ask(Asking{.by = kAgent, .proofs = proofs}.sign());
  };
  EXPECT_THAT(refusal({root, unreadable}), HasSubstr("MissingDelegations: "));
  EXPECT_THAT(refusal({stray, unreadable}), HasSubstr("not rooted"));
  EXPECT_THAT(refusal({root, stray, unreadable}), HasSubstr("invalid proof issuer chain"));
}

TEST_F(UcanGateTest, TimesHoldForEachLink) {
  const Bytes root = put(Grant{.from = kCustodian, .to = kOperator, .expires_s = kNow + 10}.sign());
  const Bytes leaf = put(Grant{.from = kOperator, .to = kAgent}.sign());
  const Bytes call = Asking{.by = kAgent, .proofs = {root, leaf}, .expires_s = kNow + 5}.sign();
  const Bytes endless = Asking{.by = kAgent, .proofs = {root, leaf}}.sign();
  clock.advance(std::chrono::seconds(5));
  EXPECT_EQ(ask(call), kNoError);
  clock.advance(std::chrono::milliseconds(1));
  EXPECT_THAT(ask(call), HasSubstr("link expired: "));
  clock.advance(std::chrono::milliseconds(4999));
  EXPECT_EQ(ask(endless), kNoError);
  clock.advance(std::chrono::milliseconds(1));
  EXPECT_THAT(ask(endless), HasSubstr("link expired: "));
}

TEST_F(UcanGateTest, ARevokedRootEndsWhatWasPassedOn) {
  const Bytes root = put(Grant{.from = kCustodian, .to = kOperator}.sign());
  const Bytes leaf = put(Grant{.from = kOperator, .to = kAgent}.sign());
  const Bytes call = Asking{.by = kAgent, .proofs = {root, leaf}}.sign();
  EXPECT_EQ(ask(call), kNoError);
  revoke(root);
  const std::string refusal = ask(call);
  EXPECT_THAT(refusal, HasSubstr(delegation_cid(root).to_text() + " is revoked"));
  // Also once they are gone, since putting them again would not help.
  must(DelegationStore(store.shared(), key_of(kCustodian).public_key(), revocations, clock).tidy());
  EXPECT_EQ(delegations->find(delegation_cid(leaf).to_bytes()), std::nullopt);
  EXPECT_EQ(ask(call), refusal);

  // While a snapshot is being installed, a revocation may be among the rows still to come.
  const Bytes other = Asking{.by = kAgent, .proofs = {grant}}.sign();
  store.put(storage::Cf::kSMeta,
            storage::keys::meta_key(meta::kMetaShard, storage::MetaTag::kInstalling));
  EXPECT_EQ(ask(other), "UNAVAILABLE: revocation list unavailable");
}

TEST_F(UcanGateTest, OnlyDelegationsOfTheCustodiansAreKept) {
  const storage::TestStore rows;
  const DelegationStore kept(rows.shared(), key_of(kCustodian).public_key(), revocations, clock);
  const auto refusal = [&](const std::vector<Bytes>& envelopes) {
    std::vector<pb::DelegationEnvelope> sent;
    for (const Bytes& envelope : envelopes) {
      sent.push_back({delegation_cid(envelope).to_bytes(), envelope});
    }
    return error_text(kept.put(sent));
  };
  const Bytes root = Grant{.from = kCustodian, .to = kOperator, .expires_s = kNow + 10}.sign();
  const Bytes leaf = Grant{.from = kOperator, .to = kAgent}.sign();
  const Bytes further = Grant{.from = kAgent, .to = kStranger}.sign();
  const Bytes stray = Grant{.from = kStranger, .to = kStranger}.sign();
  const Bytes expired = Grant{.from = kCustodian, .to = kAgent, .expires_s = kNow - 1}.sign();
  Bytes forged = Grant{.from = kCustodian, .to = kStranger}.sign();
  forged[10] ^= 1;  // inside the signature
  EXPECT_THAT(refusal({stray}), HasSubstr("no chain leads to it"));
  EXPECT_THAT(refusal({root, stray}), HasSubstr("delegation 1: no chain leads to it"));
  EXPECT_THAT(refusal({leaf}), HasSubstr("no chain leads to it"));
  EXPECT_THAT(refusal({forged, stray}), HasSubstr("signature verification failed"));
  EXPECT_THAT(refusal({expired}), HasSubstr("link expired: "));

  EXPECT_EQ(refusal({leaf, root}), kNoError);
  EXPECT_EQ(refusal({further}), kNoError);
  clock.advance(std::chrono::seconds(11));
  EXPECT_EQ(refusal({further}), kNoError);  // it is there already
  const Bytes late = Grant{.from = kAgent, .to = kStranger, .nonce = {1}}.sign();
  EXPECT_THAT(refusal({late}), HasSubstr("no chain leads to it"));

  // What nobody can use any more does not stay, but comes back with a new grant.
  must(kept.tidy());
  for (const Bytes& unused : {root, leaf, further}) {
    EXPECT_EQ(kept.find(delegation_cid(unused).to_bytes()), std::nullopt);
  }
  const Bytes renewed = Grant{.from = kCustodian, .to = kOperator, .nonce = {1}}.sign();
  EXPECT_EQ(refusal({further, leaf, renewed}), kNoError);
  must(kept.tidy());
  EXPECT_EQ(kept.find(delegation_cid(further).to_bytes()), further);

  // Nor does what follows from a revoked one, unless it follows from another, too.
  revoke(leaf);
  must(kept.tidy());
  EXPECT_EQ(kept.find(delegation_cid(further).to_bytes()), std::nullopt);
  EXPECT_EQ(kept.find(delegation_cid(renewed).to_bytes()), renewed);
  EXPECT_THAT(refusal({renewed, leaf, further}), HasSubstr("delegation 1: it is revoked"));
  const Bytes new_leaf = Grant{.from = kOperator, .to = kAgent, .nonce = {1}}.sign();
  EXPECT_EQ(refusal({renewed, new_leaf, further}), kNoError);
  must(kept.tidy());
  EXPECT_EQ(kept.find(delegation_cid(further).to_bytes()), further);
}

// Each holder's row tells of one chain only.
TEST_F(UcanGateTest, WhatFollowsFromTwoGrantsOutlivesTheFirstThatEnds) {
  const storage::TestStore rows;
  const DelegationStore kept(rows.shared(), key_of(kCustodian).public_key(), revocations, clock);
  const auto put = [&](const Grant& grant) {
    const Bytes envelope = grant.sign();
    must(kept.put({{pb::DelegationEnvelope{delegation_cid(envelope).to_bytes(), envelope}}}));
    return envelope;
  };
  const auto is_kept = [&](const Bytes& envelope) {
    must(kept.tidy());
    return kept.find(delegation_cid(envelope).to_bytes()).has_value();
  };
  const Bytes first = put({.from = kCustodian, .to = kOperator, .expires_s = kNow + 100});
  const Bytes second = put({.from = kCustodian, .to = kOperator, .expires_s = kNow + 200});
  put({.from = kOperator, .to = kAgent});
  const Bytes further = put({.from = kAgent, .to = kStranger});
  revoke(second);
  EXPECT_TRUE(is_kept(further));
  put({.from = kAgent, .to = kStranger, .nonce = {1}});

  // The custodian's own grant comes first, and ends first.
  put({.from = kCustodian, .to = kAgent, .expires_s = kNow + 10});
  clock.advance(std::chrono::seconds(11));
  EXPECT_TRUE(is_kept(further));
  revoke(first);
  EXPECT_FALSE(is_kept(further));
}

// Who runs a small cluster may use the custodian's key for everything.
TEST_F(UcanGateTest, TidyingEndsWhateverTheCustodianHasSigned) {
  const storage::TestStore rows;
  const DelegationStore kept(rows.shared(), key_of(kCustodian).public_key(), revocations, clock);
  const KelbrantDid alpha = KelbrantDid::of_group("alpha");
  for (const Grant& grant : {Grant{.from = kCustodian, .to = kCustodian},
                             {.from = kCustodian, .to = kAgent, .earned_with = {{alpha, alpha}}}}) {
    const Bytes envelope = grant.sign();
    const Bytes cid = delegation_cid(envelope).to_bytes();
    must(kept.put({{pb::DelegationEnvelope{cid, envelope}}}));
    must(kept.tidy());
    EXPECT_EQ(kept.find(cid), envelope);
  }
}

// While the store looks through its rows, somebody renews a right that has expired, again and
// again.
TEST_F(UcanGateTest, TidyingEndsThoughCallersGoOnWriting) {
  struct Busy final : RevocationSet {
    edge::Result<bool> is_revoked(ByteView) const override {
      if (++asked % 300 == 0) meanwhile();
      return false;
    }
    mutable size_t asked = 0;
    std::function<void()> meanwhile;
  };
  const storage::TestStore rows;
  const auto busy = std::make_shared<Busy>();
  const DelegationStore kept(rows.shared(), key_of(kCustodian).public_key(), busy, clock);
  const auto put = [&](const Grant& grant) {
    const Bytes envelope = grant.sign();
    must(kept.put({{pb::DelegationEnvelope{delegation_cid(envelope).to_bytes(), envelope}}}));
    return delegation_cid(envelope).to_bytes();
  };
  Grant brief{.from = kOperator, .to = kAgent};
  const auto renew = [&] {
    ++brief.nonce[0];
    brief.expires_s = clock.now_ms() / 1000 + 1;
    const Bytes cid = put(brief);
    clock.advance(std::chrono::seconds(3));
    return cid;
  };
  busy->meanwhile = [] {};
  put({.from = kCustodian, .to = kOperator});
  for (uint8_t i = 0; i < 250; ++i) put({.from = kOperator, .to = kStranger, .nonce = {i}});
  const Bytes first = renew();
  busy->meanwhile = renew;
  must(kept.tidy());
  EXPECT_EQ(kept.find(first), std::nullopt);
}

TEST_F(UcanGateTest, WhatFollowsFromOneGrantHasALimitUntilItExpires) {
  const storage::TestStore rows;
  const DelegationStore kept(rows.shared(), key_of(kCustodian).public_key(), revocations, clock);
  const auto put_all = [&](std::initializer_list<Grant> grants) {
    std::vector<pb::DelegationEnvelope> sent;
    for (const Grant& grant : grants) {
      const Bytes envelope = grant.sign();
      sent.push_back({delegation_cid(envelope).to_bytes(), envelope});
    }
    return error_text(kept.put(sent));
  };
  const auto put = [&](const Grant& grant) { return put_all({grant}); };
  ASSERT_EQ(put({.from = kCustodian, .to = kOperator}), kNoError);
  ASSERT_EQ(put({.from = kOperator, .to = kAgent}), kNoError);
  ASSERT_EQ(put({.from = kOperator, .to = kStranger}), kNoError);
  constexpr uint8_t kOther = 5, kTheirAgent = 6, kTheirHelper = 7, kShared = 9;
  ASSERT_EQ(put({.from = kOperator, .to = kShared}), kNoError);
  ASSERT_EQ(put_all({{.from = kCustodian, .to = kOther, .expires_s = kNow + 100},
                     {.from = kOther, .to = kTheirAgent},
                     {.from = kTheirAgent, .to = kTheirHelper}}),
            kNoError);
  ASSERT_EQ(put({.from = kOperator, .to = kTheirHelper}), kNoError);
  Grant large{.from = kAgent, .to = kAgent, .expires_s = kNow + 10};
  large.command += '/' + std::string(DelegationStore::kMaxEnvelopeBytes - 1000, 'x');
  std::string refusal;
  while (refusal.empty() || refusal == kNoError) {
    ++large.nonce[0];
    large.nonce[1] += large.nonce[0] == 0;
    refusal = put(large);
  }
  EXPECT_THAT(refusal, HasSubstr("the delegations that follow from one grant"));
  // Whoever has it from the same grant shares the limit. Others do not, even if somebody has given
  // them a right from that grant that lasts longer than their own, or by a shorter chain.
  const std::string command = large.command + 'y';
  const Grant by_stranger{.from = kStranger, .to = kAgent, .command = command};
  EXPECT_EQ(put({.from = kOperator, .to = kAgent, .command = command}), refusal);
  EXPECT_EQ(put(by_stranger), refusal);
  const Grant to_stranger{.from = kCustodian, .to = kStranger, .expires_s = kNow + 100};
  EXPECT_EQ(put_all({to_stranger, by_stranger}), kNoError);
  const Origin operators{KelbrantDid::of_group("alpha"), did_of(kOperator)};
  EXPECT_EQ(put({.from = kTheirHelper, .to = kAgent, .command = command, .earned_with = operators}),
            kNoError);
  EXPECT_EQ(put({.from = kCustodian, .to = 8, .command = command, .earned_with = operators}),
            refusal);

  // Nor do those who had their first right from that grant, once they come with another.
  Grant passed_on{.from = kShared, .to = kAgent, .command = command};
  EXPECT_EQ(put(passed_on), refusal);
  EXPECT_EQ(put_all({{.from = kOther, .to = kShared}, passed_on}), kNoError);
  must(kept.tidy());
  passed_on.nonce = {1};
  EXPECT_EQ(put(passed_on), kNoError);

  must(kept.tidy());
  EXPECT_EQ(put({.from = kOperator, .to = kAgent, .command = command}), refusal);
  clock.advance(std::chrono::seconds(11));
  must(kept.tidy());
  EXPECT_EQ(put({.from = kOperator, .to = kAgent, .command = command}), kNoError);
}

// With a second CID or encoding, one could bring back a revoked delegation or replace another's.
TEST_F(UcanGateTest, ADelegationHasOneName) {
  const auto refusal = [&](ByteView cid, const Bytes& envelope) {
    const std::string text = error_text(
        delegations->put({{pb::DelegationEnvelope{delegation_cid(grant).to_bytes(), grant},
                           pb::DelegationEnvelope{Bytes(cid), envelope}}}));
    EXPECT_THAT(text, StartsWith("delegation 1: "));
    return text.substr(text.find("1: ") + 3);
  };
  const auto refusal_of = [&](const Bytes& envelope) {
    return refusal(delegation_cid(envelope).to_bytes(), envelope);
  };
  EXPECT_EQ(refusal("x", grant), "the CID is not that of the envelope");
  EXPECT_EQ(refusal_of(Bytes((64 << 10) + 1, 'x')), "it has 65537 bytes, more than 65536");
  EXPECT_THAT(refusal_of(grant + '\0'), HasSubstr("bytes behind the value"));

  // The same signed fields in another envelope.
  const Cbor whole = must(Cbor::decode(grant));
  const auto& parts = *whole.get_if<Cbor::List>();
  const auto rewrapped = [&](auto change) {
    std::vector<Cbor::Entry> entries = parts[1].get_if<Cbor::Map>()->entries();
    change(entries);
    return Cbor(Cbor::List{parts[0], Cbor::Map(std::move(entries))}).encode();
  };
  EXPECT_EQ(rewrapped([](auto&) {}), grant);
  for (const Bytes& envelope :
       {rewrapped([](auto& entries) { entries[0].second = Cbor::ByteString{"x"}; }),
        rewrapped([](auto& entries) { entries[1].first = "ucan/dlg@1.0.0-rc.2"; }),
        rewrapped([](auto& entries) { entries.erase(entries.begin()); }),
        rewrapped([](auto& entries) { entries.emplace_back("zzz", Cbor()); })}) {
    EXPECT_EQ(refusal_of(envelope), "this is not a UCAN delegation");
  }
}

// Random damage to a token never crashes the gate, and never gets past it.
TEST_F(UcanGateTest, DamagedTokensAreRefused) {
  const Bytes good = Asking{.by = kAgent, .proofs = {grant}}.sign();
  ASSERT_EQ(ask(good), kNoError);
  // The gate ignores only the header and the tag.
  const size_t unread_begin = good.find("ah"), unread_end = good.find("rc.1") + 4;
  Random random(test_seed());
  for (int i = 0; i < 3000; ++i) {
    Bytes damaged = good;
    if (random.one_in(4)) {
      damaged.resize(random.below(good.size()));
    } else {
      size_t at = random.below(good.size());
      if (at >= unread_begin && at < unread_end) at = 5;
      damaged[at] ^= static_cast<char>(1 << random.below(8));
    }
    EXPECT_NE(ask(damaged), kNoError) << to_base64(damaged);

    Bytes delegation = grant;
    delegation[random.below(grant.size())] ^= static_cast<char>(1 << random.below(8));
    const Bytes cid = delegation_cid(grant).to_bytes();
    EXPECT_FALSE(delegations->put({{pb::DelegationEnvelope{cid, delegation}}}));
  }
  for (const char nest : {'\x81', '\xa1', '\xd8', '\x9b', '\x82'}) {
    EXPECT_THAT(ask(Bytes(12'000, nest)), StartsWith("UNAUTHENTICATED: malformed"));
  }
  Cbor deep;
  for (int i = 0; i < 120; ++i) deep = Cbor::List{deep, deep.is_null() ? deep : Cbor()};
  EXPECT_EQ(
      ask(Asking{.by = kAgent, .proofs = {grant}}.sign_with({{"meta", Cbor::Map({{"a", deep}})}})),
      kNoError);
}

TEST_F(UcanGateTest, TellsServicesWhatTheCallerMay) {
  const auto rights = [&](const Bytes& invocation, std::string_view name) {
    PlainCall call(method(name), invocation);
    EXPECT_OK(gate->admit(call));
    return std::pair(*call.attachment<VisibilityFilter>(), *call.attachment<VerifiedInvocation>());
  };
  const auto [reads, reading] =
      rights(Asking{.by = kAgent, .proofs = {grant}}.sign(), "QueryService/Search");
  EXPECT_THAT(*reads.read_scope().listed_tags(),
              testing::ElementsAre(storage::AclTag::group_for("alpha")));
  EXPECT_EQ(reading.command.text(), "/memory/search");
  const auto [writes, writing] =
      rights(Asking{.by = kAgent, .command = "/memory/goal/write", .proofs = {grant}}.sign(),
             "MemoryService/UpsertGoal");
  EXPECT_THAT(*writes.read_scope().listed_tags(), testing::IsEmpty());
  EXPECT_TRUE(writes.covers_group("alpha"));
}

TEST_F(UcanGateTest, NobodyPaysUnderASecondName) {
  const KelbrantDid document = KelbrantDid::of_content(7);
  const auto payer = [&](uint8_t by, const std::vector<Bytes>& proofs, const KelbrantDid& subject) {
    PlainCall call(method("QueryService/Search"),
                   Asking{.by = by, .proofs = proofs, .subject = subject}.sign());
    EXPECT_OK(gate->admit(call));
    return call.attachment<edge::Payer>()->name;
  };
  const KelbrantDid alpha = KelbrantDid::of_group("alpha");
  const Bytes name = storage::AclTag::group_for("alpha").to_bytes();
  EXPECT_EQ(payer(kAgent, {grant}, alpha), name);

  Grant to_agent{.from = kCustodian, .to = kAgent, .subject = document};
  EXPECT_EQ(payer(kAgent, {put(to_agent.sign())}, document), document.acl_tag()->to_bytes());
  to_agent.earned_with = Origin{alpha, did_of(kAgent)};
  const Bytes earned = put(to_agent.sign());
  EXPECT_EQ(payer(kAgent, {earned}, document), name);
  const Origin claimed{KelbrantDid::of_group("beta"), did_of(kOperator)};
  const Bytes passed_on = put(
      Grant{.from = kAgent, .to = kOperator, .subject = document, .earned_with = claimed}.sign());
  EXPECT_EQ(payer(kOperator, {earned, passed_on}, document), name);

  const Bytes over_all = put(Grant{.from = kCustodian, .to = kAgent, .subject = {}}.sign());
  for (const KelbrantDid& subject : {alpha, document}) {
    EXPECT_EQ(payer(kAgent, {over_all}, subject), as_view(*did_of(kAgent).key()));
  }
  const KelbrantDid cluster = KelbrantDid::of_cluster();
  for (const uint8_t holder : {kAgent, kOperator}) {
    const Bytes over_cluster =
        put(Grant{.from = kCustodian, .to = holder, .subject = cluster}.sign());
    EXPECT_EQ(payer(holder, {over_cluster}, cluster), as_view(*did_of(holder).key()));
  }
}

TEST_F(UcanGateTest, OnlyTheCustodianVouchesForPacks) {
  const auto pack = [](char c) { return Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, c)}; };
  const auto pins = [&](char c) { return pack_cid_eq(pack(c)); };
  const Bytes pinned = put(Grant{
      .from = kCustodian, .to = kOperator, .policy = {Statement::any_of({pins('a'), pins('b')})}}
                               .sign());
  const Bytes holders_own =
      put(Grant{.from = kOperator, .to = kAgent, .policy = {pins('a')}}.sign());
  const Bytes open = put(Grant{.from = kCustodian, .to = kOperator, .nonce = {1}}.sign());
  // For each pack, whether the call passes with it and may use it unmounted.
  const auto verdict = [&](const std::vector<Bytes>& proofs, uint8_t by, char c) {
    const Bytes cid = pack(c).to_bytes();
    const Bytes invocation = Asking{.by = by,
                                    .command = "/memory/pack/read",
                                    .proofs = proofs,
                                    .arguments = Cbor::Map({{"pack_cid", Cbor::ByteString{cid}}})}
                                 .sign();
    PlainCall call(method("PackService/GetPack"), invocation);
    if (!gate->admit(call)) return "refused";
    return call.attachment<VerifiedInvocation>()->allows_unmounted_pack_cid(cid) ? "any"
                                                                                 : "mounted";
  };
  EXPECT_EQ(verdict({pinned}, kOperator, 'a'), "any");
  EXPECT_EQ(verdict({pinned}, kOperator, 'b'), "any");
  EXPECT_EQ(verdict({pinned}, kOperator, 'c'), "refused");
  EXPECT_EQ(verdict({open, holders_own}, kAgent, 'a'), "mounted");
  EXPECT_EQ(verdict({open, holders_own}, kAgent, 'b'), "refused");
  EXPECT_EQ(verdict({pinned, holders_own}, kAgent, 'a'), "any");
}

TEST_F(UcanGateTest, AnyConditionOnThePackPinsACaller) {
  const Cid pack{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'a')};
  const Cid other{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'b')};
  const Cbor cid(Cbor::ByteString{pack.to_bytes()});
  const Cbor::Map named = Cbor::Map({{"pack_cid", cid}});
  const struct {
    Statement condition;
    Cbor::Map arguments;
    bool covers_pack;
  } cases[] = {
      {Statement::equal(".[\"pack_cid\"]", cid), named, true},
      {Statement::any_of({Statement::equal(".pack_cid?", cid), pack_cid_eq(other)}), named, true},
      {Statement::equal(".pack_cid?", Cbor()), Cbor::Map(), false},
  };
  uint8_t nonce = 0;
  for (const auto& [condition, arguments, covers_pack] : cases) {
    SCOPED_TRACE(condition.to_cbor().debug_text());
    const Bytes proof = put(
        Grant{.from = kCustodian, .to = kAgent, .policy = {condition}, .nonce = {++nonce}}.sign());
    PlainCall call(
        method("PackService/GetPack"),
        Asking{
            .by = kAgent, .command = "/memory/pack/read", .proofs = {proof}, .arguments = arguments}
            .sign());
    ASSERT_TRUE(gate->admit(call));
    const auto* caller = call.attachment<VerifiedInvocation>();
    EXPECT_EQ(caller->covers_pack_cid(pack.to_bytes()), covers_pack);
    EXPECT_FALSE(caller->covers_pack_cid(other.to_bytes()));
    EXPECT_FALSE(caller->covers_pack_cid({}));
  }
}

TEST_F(UcanGateTest, ReadsTokensOfOtherMakers) {
  const Asking asking{.by = kAgent, .proofs = {grant}};
  const Cbor promise = Cbor::Map({{"await/ok", delegation_cid(grant)}});
  const struct {
    std::vector<std::pair<std::string, std::optional<Cbor>>> changes;
    std::string problem;
  } cases[] = {
      {{{"exp", std::nullopt}, {"aud", std::nullopt}}, std::string(kNoError)},
      {{{"iat", Cbor::Integer{1}}, {"meta", Cbor::Map()}, {"more", "x"}}, std::string(kNoError)},
      {{{"iss", std::nullopt}}, "payload has no string `iss`"},
      {{{"iss", "did:key:z6Mk"}}, "iss is not a valid kelbrant DID"},
      {{{"cmd", "/Memory"}}, "command must be lowercase"},
      {{{"cmd", "/memory/"}}, "command must not have a trailing slash"},
      {{{"cmd", "memory"}}, "command must begin with a slash"},
      {{{"cmd", "//memory"}}, "command segments must not be empty."},
      {{{"prf", Cbor::List{"x"}}}, "`prf` holds something other than links"},
      {{{"prf", Cbor::List(33, Cbor(delegation_cid(grant)))}}, "`prf` has more than 32 links"},
      {{{"exp", Cbor::Integer{-1}}}, "`exp` is missing or of the wrong kind"},
      {{{"nonce", std::nullopt}}, "`nonce` is missing or of the wrong kind"},
      {{{"arg", Cbor::Map({{"x", Cbor::List{promise}}})}}, "Waiting on an `ok` promise bafyrei"}};
  for (const auto& [changes, problem] : cases) {
    EXPECT_THAT(ask(asking.sign_with(changes)), HasSubstr(problem));
  }
}

}  // namespace
}  // namespace kelbrant::authz
