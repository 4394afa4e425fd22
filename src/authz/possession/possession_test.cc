#include "authz/possession/possession.h"

#include <limits>

#include "authz/rate_limiter.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

TEST(PossessionProof, HoldsForOneChallengeUntilItExpires) {
  const KDoc k_doc = {1, 2, 3};
  const pb::Challenge challenge{.nonce = Bytes(32, 'n'),
                                .content_id = Bytes(32, 'c'),
                                .client_did = "did:key:z6Mk",
                                .expires_at_us = 100};
  const auto proof_of = [](const KDoc& key, const pb::Challenge& of) {
    return Bytes(as_view(compute_proof(key, of.nonce, of.client_did, of.content_id)));
  };
  const Bytes proof = proof_of(k_doc, challenge);
  const auto verdict = [&](const Bytes& given, int64_t now_us = 99) {
    return verify_proof(k_doc, challenge, given, now_us);
  };
  EXPECT_EQ(verdict(proof), ProofVerdict::kValid);
  EXPECT_EQ(verdict(proof, 100), ProofVerdict::kExpired);
  EXPECT_EQ(verdict("", 100), ProofVerdict::kExpired);
  EXPECT_EQ(verdict(proof.substr(1)), ProofVerdict::kInvalid);
  EXPECT_EQ(verdict(proof + 'x'), ProofVerdict::kInvalid);
  EXPECT_EQ(verdict(proof_of({1, 2, 4}, challenge)), ProofVerdict::kInvalid);

  pb::Challenge other = challenge;
  other.client_did += 'x';
  EXPECT_EQ(verdict(proof_of(k_doc, other)), ProofVerdict::kInvalid);
  other = challenge;
  other.nonce = Bytes(31, 'n');
  EXPECT_EQ(verify_proof(k_doc, other, proof_of(k_doc, other), 0), ProofVerdict::kInvalid);
}

TEST(NodeKeySealer, SealsEachTimeInAnotherWay) {
  const NodeKeySealer sealer({7});
  const KDoc k_doc = {1, 2, 3};
  const Bytes sealed = sealer.seal(k_doc).value();
  EXPECT_EQ(sealed.size(), 48u);
  EXPECT_NE(sealer.seal(k_doc), sealed);
  EXPECT_EQ(sealer.unseal(sealed), k_doc);
  EXPECT_NE(NodeKeySealer({8}).unseal(sealed), k_doc);
  EXPECT_EQ(sealer.unseal(sealed + 'x'), std::nullopt);
  EXPECT_EQ(sealer.unseal(sealed.substr(1)), std::nullopt);
}

TEST(RateLimiter, LetsABurstPassAndThenSoManyASecond) {
  constexpr int64_t kNow = 1'000'000'000;
  RateLimiter limiter(60, 10);
  for (int i = 0; i < 60; ++i) EXPECT_EQ(limiter.check("a", kNow), std::nullopt);
  EXPECT_EQ(limiter.check("a", kNow), 100u);
  EXPECT_EQ(limiter.check("b", kNow), std::nullopt);
  EXPECT_EQ(limiter.check("a", kNow + 100'000), std::nullopt);
  EXPECT_EQ(limiter.check("a", kNow + 100'000), 100u);
  EXPECT_EQ(limiter.check("a", kNow - 100'000), 100u);  // a clock that was set back gives nothing

  // With too many callers, those with a full bucket are dropped; "a" has an empty one.
  for (int i = 2; i < 100'000; ++i) limiter.check(std::to_string(i), 0);
  EXPECT_EQ(limiter.check("one too many", kNow), std::nullopt);
  EXPECT_EQ(limiter.check("a", kNow - 100'000), 100u);

  RateLimiter once(1, 0);
  EXPECT_EQ(once.check("a", kNow), std::nullopt);
  EXPECT_EQ(once.check("a", kNow + 1), std::numeric_limits<uint64_t>::max());
}

}  // namespace
}  // namespace kelbrant::authz
