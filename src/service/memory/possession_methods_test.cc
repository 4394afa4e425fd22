#include <atomic>
#include <chrono>
#include <thread>

#include "authz/encoding/content_id.h"
#include "authz/possession/possession.h"
#include "authz/possession/possession_audit.h"
#include "graph/learning/access.h"
#include "service/testing/documents.h"
#include "service/testing/guard.h"
#include "settings/resolver.h"

namespace kelbrant::service {
namespace {

using authz::Asking;
using authz::AuditOutcome;
using authz::Grant;
using authz::KelbrantDid;
using authz::MediaClass;
using Memory = pb::MemoryService;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::string_view kNotVerified = "PERMISSION_DENIED: possession proof did not verify";

class RecordingAudit final : public authz::AuditSink {
 public:
  void record(const authz::AuditRecord& record) override {
    const MutexLock lock(mutex_);
    outcomes_.push_back(record.outcome);
  }
  std::vector<AuditOutcome> take() {
    const MutexLock lock(mutex_);
    return std::exchange(outcomes_, {});
  }

 private:
  Mutex mutex_;
  std::vector<AuditOutcome> outcomes_ GUARDED_BY(mutex_);
};

// The uploader's group is "alpha". The callers here have rights over "beta".
class PossessionMethods : public testing::Test {
 protected:
  static Bytes grant_to(uint8_t holder) {
    return Grant{.from = kCustodian, .to = holder, .subject = KelbrantDid::of_group("beta")}.sign();
  }

  void SetUp() override {
    for (const uint8_t holder : {kOperator, kAgent}) {
      must(guard.delegations->put({{stored(grant_to(holder))}}));
    }
    must(guard.delegations->put({{stored(uploader)}}));
    for (const Bytes& bytes : {document, Bytes("guessed")}) {
      must(upload(
          node.channel(), "alpha", bytes,
          caller(Asking{.by = kAgent, .command = "/memory/write/document", .proofs = {uploader}}
                     .sign())));
    }
  }

  static Caller as(uint8_t holder) {
    return caller(Asking{.by = holder,
                         .command = "/memory/possess",
                         .proofs = {grant_to(holder)},
                         .subject = KelbrantDid::of_group("beta")}
                      .sign());
  }

  // The answer of a holder of these bytes to a challenge for this content.
  static pb::PossessionProof answer(uint8_t holder, const Bytes& nonce, const Bytes& held,
                                    const Bytes& content_id) {
    const auto proof = authz::compute_proof(authz::derive(MediaClass::kBinary, held).k_doc, nonce,
                                            authz::did_of(holder).to_text(), content_id);
    return {.content_id = content_id, .nonce = nonce, .proof = Bytes(as_view(proof))};
  }

  Bytes challenge(uint8_t holder, const Bytes& content_id) const {
    return must(node.call(Memory::kBeginPossessionProof, {content_id}, as(holder))).nonce;
  }

  const TempDir dir;
  const Guard guard;
  const std::shared_ptr<RecordingAudit> audit = std::make_shared<RecordingAudit>();
  const std::shared_ptr<settings::Resolver> settings = std::make_shared<settings::Resolver>();
  const TestNode node{
      dir.path(),
      {.document_sealer = test_sealer(),
       .settings = settings,
       .audit = audit,
       .delegations = guard.delegations,
       .custodian_key = std::make_shared<const authz::Ed25519SigningKey>(authz::key_of(kCustodian)),
       .gate = guard.gate}};
  const Bytes uploader = Grant{.from = kCustodian, .to = kAgent}.sign();
  const Bytes document = unguessable(1);
  const Bytes id = authz::derive(MediaClass::kBinary, document).content_id;
};

TEST_F(PossessionMethods, WhoHoldsTheBytesMayRead) {
  const Bytes nonce = challenge(kOperator, id);
  const auto proof = answer(kOperator, nonce, document, id);
  const auto reply = must(node.call(Memory::kCompletePossessionProof, proof, as(kOperator)));
  EXPECT_THAT(audit->take(),
              ElementsAre(AuditOutcome::kBeginAdmitted, AuditOutcome::kProofVerified));
  EXPECT_EQ(error_text(node.call(Memory::kCompletePossessionProof, proof, as(kOperator))),
            kNotVerified);
  EXPECT_THAT(audit->take(), ElementsAre(AuditOutcome::kProofFailed));

  ASSERT_EQ(reply.delegations.size(), 1);
  const auto earned = must(authz::EncodedDelegation::decode(reply.delegations[0].envelope));
  EXPECT_EQ(earned.delegation.earned_with,
            (authz::Origin{KelbrantDid::of_group("beta"), authz::did_of(kOperator)}));
  must(node.call(pb::DelegationService::kPut, {reply.delegations}));
  const KelbrantDid content = KelbrantDid::of_content(authz::content_acl_id(id));
  const auto as_holder = [&](std::string command) {
    return caller(Asking{.by = kOperator,
                         .command = std::move(command),
                         .proofs = {reply.delegations[0].envelope},
                         .subject = content}
                      .sign());
  };
  const auto ask = [&](std::string script) {
    return node.cypher(std::move(script), {}, as_holder("/memory"));
  };
  const auto names = "MATCH (n) RETURN n.name";
  const auto own_name = "String(\"" + content.to_text() + "\")";
  EXPECT_THAT(must(ask(names)), ElementsAre(own_name));
  for (const std::string change :
       {"SET d.name = 'x'", "DETACH DELETE d", "REMOVE d.k_doc_sealed"}) {
    (void)ask("MATCH (d:Document) " + change);
    EXPECT_THAT(must(ask(names)), ElementsAre(own_name)) << change;
  }

  // What was earned cannot renew itself.
  EXPECT_EQ(error_text(node.call(Memory::kCompletePossessionProof,
                                 answer(kOperator, challenge(kOperator, id), document, id),
                                 as_holder("/memory/possess"))),
            "PERMISSION_DENIED: a right to a document allows no possession proofs; use a grant for "
            "a group");
  EXPECT_EQ(
      must(node.call(Memory::kCompletePossessionProof,
                     answer(kOperator, challenge(kOperator, id), document, id), as(kOperator)))
          .delegations.size(),
      1);

  // When others have read the document is their affair.
  const graph::ElementAccess access{authz::content_node_uuid(id), 1, 10};
  must(graph::flush_accesses(node.engine().store(), node.engine().shard(), {&access, 1}));
  EXPECT_THAT(must(node.call(Memory::kWhereLeftOff, {}, as_holder("/memory/search"))).elements,
              IsEmpty());
}

TEST_F(PossessionMethods, NoRefusalTellsWhy) {
  const Bytes unknown = unguessable(2);
  const auto refusal = [&](uint8_t asks, uint8_t answers, const Bytes& held, const Bytes& claimed) {
    const Bytes claimed_id = authz::derive(MediaClass::kBinary, claimed).content_id;
    return error_text(node.call(Memory::kCompletePossessionProof,
                                answer(answers, challenge(asks, claimed_id), held, claimed_id),
                                as(answers)));
  };
  EXPECT_EQ(refusal(kAgent, kAgent, document, document), kNoError);
  EXPECT_EQ(refusal(kAgent, kAgent, unknown, document), kNotVerified);
  EXPECT_EQ(refusal(kOperator, kAgent, document, document), kNotVerified);
  EXPECT_EQ(refusal(kAgent, kAgent, unknown, unknown), kNotVerified);
  EXPECT_EQ(refusal(kAgent, kAgent, "guessed", "guessed"), kNotVerified);
  EXPECT_EQ(error_text(node.call(Memory::kCompletePossessionProof,
                                 answer(kAgent, Bytes(32, 'n'), document, id), as(kAgent))),
            kNotVerified);

  EXPECT_EQ(error_text(node.call(Memory::kBeginPossessionProof, {"short"}, as(kAgent))),
            "INVALID_ARGUMENT: content_id must be a 32-byte content-id");
  EXPECT_EQ(error_text(node.call(Memory::kCompletePossessionProof, {id, "short"}, as(kAgent))),
            "INVALID_ARGUMENT: nonce must be 32 bytes");
}

TEST_F(PossessionMethods, AChallengeIsRedeemedOnce) {
  const auto proof = answer(kAgent, challenge(kAgent, id), document, id);
  std::atomic<int> granted = 0;
  {
    std::vector<std::jthread> callers;
    for (int i = 0; i < 8; ++i) {
      callers.emplace_back([&] {
        const auto reply = node.call(Memory::kCompletePossessionProof, proof, as(kAgent));
        if (reply) {
          ++granted;
        } else {
          EXPECT_EQ(error_text(reply), kNotVerified);
        }
      });
    }
  }
  EXPECT_EQ(granted, 1);
  EXPECT_EQ(std::ranges::count(audit->take(), AuditOutcome::kProofVerified), 1);
}

TEST_F(PossessionMethods, AChallengeExpiresWhenItSays) {
  settings->set_node("authz.possession.challenge_ttl_us", "1000000");  // the shortest
  const auto reply = must(node.call(Memory::kBeginPossessionProof, {id}, as(kAgent)));
  EXPECT_LE(reply.expires_at_us, Clock::system().now_us() + 1'000'000);
  while (Clock::system().now_us() <= reply.expires_at_us) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(error_text(node.call(Memory::kCompletePossessionProof,
                                 answer(kAgent, reply.nonce, document, id), as(kAgent))),
            kNotVerified);
}

TEST(Possession, NeedsACustodianAndAGate) {
  const pb::PossessionChallengeRequest request{Bytes(32, 'x')};
  const TempDir dir;
  {
    const TestNode node(dir.path());
    EXPECT_EQ(error_text(node.call(Memory::kBeginPossessionProof, request)),
              "FAILED_PRECONDITION: possession proofs are unavailable: no custodian signing key is "
              "configured (pass --custodian-key)");
  }
  const TestNode node(dir.path(),
                      {.custodian_key = std::make_shared<const authz::Ed25519SigningKey>(
                           authz::key_of(kCustodian))});
  EXPECT_EQ(error_text(node.call(Memory::kBeginPossessionProof, request)),
            "UNAUTHENTICATED: possession RPC must pass the UCAN verification layer");
  EXPECT_EQ(error_text(node.call(Memory::kBeginPossessionProof, request, Caller::reader("alpha"))),
            "UNAUTHENTICATED: possession RPC requires a UCAN invocation");
  EXPECT_EQ(
      error_text(node.call(Memory::kBeginPossessionProof, request, {{"ucan-invocation-bin", "x"}})),
      "UNAUTHENTICATED: possession RPC must pass the UCAN verification layer");
}

}  // namespace
}  // namespace kelbrant::service
