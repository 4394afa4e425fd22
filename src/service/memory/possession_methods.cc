// Gives those who prove that they hold a document's bytes the right to read what was learned from
// it. Nobody has to share the document with them, or learns that they have it.

#include <algorithm>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "authz/encoding/content_id.h"
#include "authz/keys/kdoc_sealer.h"
#include "authz/possession/possession.h"
#include "authz/possession/possession_audit.h"
#include "authz/proofs/delegation.h"
#include "authz/proofs/envelope.h"
#include "authz/proofs/invocation.h"
#include "authz/proofs/verified_invocation.h"
#include "authz/rate_limiter.h"
#include "base/clock.h"
#include "base/random.h"
#include "base/text/hex.h"
#include "graph/rows.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "settings/catalog.h"
#include "settings/resolver.h"
#include "storage/keys.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {
namespace {

using authz::AuditOutcome;
using authz::KelbrantDid;
using storage::AclTag;
using storage::Cf;

constexpr uint32_t kBurst = settings::constant("authz.possession.rate_capacity");
constexpr double kChallengesPerSecond = 10;

edge::Status not_verified() { return edge::permission_denied("possession proof did not verify"); }

edge::Result<> check_content_id(ByteView content_id) {
  return require(content_id.size() == authz::kContentIdSize,
                 "content_id must be a 32-byte content-id");
}

Result<std::optional<pb::Challenge>> find_challenge(const graph::ShardView& at, ByteView nonce) {
  authz::ChallengeNonce key;
  std::ranges::copy(nonce, key.begin());
  return graph::get_record<pb::Challenge>(at.txn, at.store[Cf::kChallenges],
                                          storage::keys::challenge_key(at.shard, key));
}

class Possession {
 public:
  explicit Possession(const Collaborators& node)
      : coordinator_(node.coordinator),
        custodian_(node.custodian_key),
        sealer_(node.document_sealer),
        settings_(node.settings),
        audit_(node.audit) {}

  edge::Result<pb::PossessionChallenge> begin(const edge::Call& call,
                                              const pb::PossessionChallengeRequest& request) {
    const KelbrantDid caller = TRY(authenticate(call));
    TRY(check_content_id(request.content_id));
    const int64_t now_us = Clock::system().now_us();
    pb::Challenge challenge{.content_id = request.content_id, .client_did = caller.to_text()};
    const auto wait_ms = limiter_.check(challenge.client_did, now_us);
    audit(challenge, now_us,
          wait_ms ? AuditOutcome::kBeginThrottled : AuditOutcome::kBeginAdmitted);
    if (wait_ms) {
      constexpr uint64_t kLongest = std::numeric_limits<uint32_t>::max();
      return fail(
          edge::resource_exhausted_status(static_cast<uint32_t>(std::min(*wait_ms, kLongest))));
    }
    const auto engine = TRY(coordinator_->route_content(request.content_id));
    challenge.nonce = Bytes(as_view(authz::random_nonce()));
    const uint64_t lifetime_us = settings_->get_u64("authz.possession.challenge_ttl_us");
    if (__builtin_add_overflow(now_us, lifetime_us, &challenge.expires_at_us)) {
      challenge.expires_at_us = std::numeric_limits<int64_t>::max();
    }
    pb::PossessionChallenge reply{.nonce = challenge.nonce,
                                  .expires_at_us = challenge.expires_at_us};
    TRY(commit(call, *engine, "", [&](exec::Batch& batch) -> edge::Result<> {
      batch.add(pb::Effect::put_challenge({.challenge = challenge}));
      return {};
    }));
    return reply;
  }

  edge::Result<pb::PossessionGrant> complete(const edge::Call& call,
                                             const pb::PossessionProof& request) {
    const KelbrantDid caller = TRY(authenticate(call));
    TRY(check_content_id(request.content_id));
    TRY(require(request.nonce.size() == sizeof(authz::ChallengeNonce), "nonce must be 32 bytes"));
    const auto engine = TRY(coordinator_->route_content(request.content_id));
    const auto expected = TRY(look_up(*engine, request));
    const int64_t now_us = Clock::system().now_us();

    const pb::Challenge claimed{.content_id = request.content_id, .client_did = caller.to_text()};
    const bool is_proven = expected && expected->challenge.client_did == claimed.client_did &&
                           expected->challenge.content_id == claimed.content_id &&
                           authz::verify_proof(expected->k_doc, expected->challenge, request.proof,
                                               now_us) == authz::ProofVerdict::kValid;
    const bool is_redeemed = is_proven && TRY(redeem(call, *engine, request.nonce));
    if (!is_redeemed) {
      audit(claimed, now_us, AuditOutcome::kProofFailed);
      return fail(not_verified());
    }
    const auto& origin = call.attachment<authz::VerifiedInvocation>()->origin;
    pb::DelegationEnvelope earned = grant(caller, request.content_id, origin, now_us);
    audit(claimed, now_us, AuditOutcome::kProofVerified, earned.cid);
    return pb::PossessionGrant{.delegations = {std::move(earned)}};
  }

 private:
  // Who has signed the call.
  edge::Result<KelbrantDid> authenticate(const edge::Call& call) const {
    if (!custodian_) {
      return fail(edge::failed_precondition(
          "possession proofs are unavailable: no custodian signing key is configured (pass "
          "--custodian-key)"));
    }
    const auto* const filter = call.attachment<authz::VisibilityFilter>();
    if (!filter) {
      return fail(edge::unauthenticated("possession RPC must pass the UCAN verification layer"));
    }
    // Else whoever has proved something once could do so for ever, whatever is revoked.
    if (!filter->contents.empty()) {
      return fail(edge::permission_denied(
          "a right to a document allows no possession proofs; use a grant for a group"));
    }
    const auto invocation = call.metadata().binary(authz::kInvocationKey);
    if (!invocation) return fail(edge::unauthenticated(invocation.error().text));
    if (!*invocation) {
      return fail(edge::unauthenticated("possession RPC requires a UCAN invocation"));
    }
    auto envelope = authz::verify_envelope(**invocation, custodian_->public_key());
    if (!envelope) {
      return fail(
          edge::unauthenticated("invocation authentication failed: " + envelope.error().message()));
    }
    return envelope->issuer;
  }

  void audit(const pb::Challenge& challenge, int64_t now_us, AuditOutcome outcome,
             const Bytes& grant_cid = {}) const {
    audit_->record({challenge.client_did, challenge.content_id, now_us, outcome, grant_cid});
  }

  struct Expected {
    pb::Challenge challenge;
    authz::KDoc k_doc;
  };

  // Nothing if the challenge or the document is not there, or the document's key cannot be had.
  edge::Result<std::optional<Expected>> look_up(exec::Engine& engine,
                                                const pb::PossessionProof& request) const {
    rivize::Txn txn = TRY(begin_read(engine));
    auto challenge = TRY(
        in_context("CompletePossessionProof read", find_challenge(engine.at(txn), request.nonce)));
    const auto document = TRY(
        in_context("CompletePossessionProof read",
                   graph::get_node(engine.at(txn), authz::content_node_uuid(request.content_id))));
    // Who can guess a private document must not learn that another group has stored it.
    const AclTag shared{AclTag::Kind::kContent, authz::content_acl_id(request.content_id)};
    if (!challenge || !document || document->acl_tag != shared.to_bytes()) return std::nullopt;
    const auto attribute = document->attributes.find("k_doc_sealed");
    if (!sealer_ || attribute == document->attributes.end()) return std::nullopt;
    const std::string* const digits = attribute->second.kind.string_value();
    const auto sealed = digits ? from_hex(*digits) : std::nullopt;
    const auto k_doc = sealed ? sealer_->unseal(*sealed) : std::nullopt;
    if (!k_doc) return std::nullopt;
    return Expected{std::move(*challenge), *k_doc};
  }

  // Uses up the challenge: of several calls with the right proof, only one succeeds.
  static edge::Result<bool> redeem(const edge::Call& call, exec::Engine& engine,
                                   const Bytes& nonce) {
    return commit(call, engine, "", [&](exec::Batch& batch) -> edge::Result<bool> {
      if (!TRY(find_challenge(batch.at, nonce))) return false;
      batch.add(pb::Effect::purge_challenges({.nonces = {nonce}}));
      return true;
    });
  }

  pb::DelegationEnvelope grant(const KelbrantDid& caller, ByteView content_id,
                               const authz::Origin& earned_with, int64_t now_us) const {
    const uint64_t now_s = static_cast<uint64_t>(now_us) / 1'000'000;
    const uint64_t lifetime_s = settings_->get_u64("memory.grant_ttl_secs");
    authz::Nonce nonce;
    fill_secure_random(nonce);
    Bytes envelope = authz::build_delegation(
        *custodian_, caller, KelbrantDid::of_content(authz::content_acl_id(content_id)),
        authz::Command::of("/memory"), {}, nonce,
        now_s + std::min(lifetime_s, authz::kMaxSeconds - now_s), "", earned_with);
    Bytes cid = authz::delegation_cid(envelope).to_bytes();
    return {std::move(cid), std::move(envelope)};
  }

  const std::shared_ptr<Coordinator> coordinator_;
  const std::shared_ptr<const authz::Ed25519SigningKey> custodian_;  // null without a custodian
  const std::shared_ptr<const authz::KDocSealer> sealer_;
  const std::shared_ptr<settings::Resolver> settings_;
  const std::shared_ptr<authz::AuditSink> audit_;
  authz::RateLimiter limiter_{kBurst, kChallengesPerSecond};
};

}  // namespace

void possession_methods(const Collaborators& node, edge::Routes& routes) {
  const auto possession = std::make_shared<Possession>(node);
  routes.add(pb::MemoryService::kBeginPossessionProof,
             std::bind_front(&Possession::begin, possession));
  routes.add(pb::MemoryService::kCompletePossessionProof,
             std::bind_front(&Possession::complete, possession));
}

}  // namespace kelbrant::service
