#include "authz/proofs/publication.h"

#include "authz/testing/tokens.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

using Error = PublicationError;

constexpr uint64_t kNow = 1'750'000'000;

PublicationBinding binding() {
  return {.pack_cid = hex_bytes("01551e20") + Bytes(32, 'c'),
          .semantic_version = "1.0.0",
          .manifest_digest = blake3("manifest"),
          .created_at_us = 7};
}

Asking attestation() {
  return {.by = 1,
          .command = "/radizezur/publish",
          .subject = did_of(1),
          .arguments = canonical_arguments(binding())};
}

Result<PublicationClaims, Error> verify(ByteView bytes) {
  return verify_publication_attestation(bytes, binding(), kNow);
}

TEST(Publication, BelongsToWhoeverSignedIt) {
  const PublicationClaims claims = must(verify(attestation().sign()));
  EXPECT_EQ(claims.issuer, did_of(1).to_text());
  EXPECT_EQ(claims.binding.pack_cid, binding().pack_cid);
  EXPECT_FALSE(claims.expired);
  EXPECT_OK(verify(attestation().sign_with(
      {{"aud", did_of(1).to_text()}, {"meta", Cbor::Map()}, {"other", 1.5}})));

  const auto expired = [](uint64_t expires_s) {
    Asking asking = attestation();
    asking.expires_s = expires_s;
    return must(verify(asking.sign())).expired;
  };
  EXPECT_FALSE(expired(kNow));
  EXPECT_TRUE(expired(kNow - 1));
}

TEST(Publication, IsRefusedForEachThingThatIsWrong) {
  const Bytes sound = attestation().sign();
  const auto with = [](std::string field, Cbor value) {
    return attestation().sign_with({{std::move(field), std::move(value)}});
  };
  PublicationBinding other = binding();
  other.manifest_digest[0] ^= 1;
  std::vector<Cbor::Entry> more = attestation().arguments.entries();
  more.emplace_back("more", true);
  std::vector<Cbor::Entry> real = attestation().arguments.entries();
  for (auto& [name, value] : real) {
    if (name == "created_at_us") value = 7.0;
  }
  const Cid link{Cid::Codec::kDagCbor, Cid::Hash::kSha2_256, Bytes(32, 'd')};
  Bytes forged = sound;
  forged[10] ^= 1;  // in the signature
  // The signature's length, written in two bytes instead of one.
  const Bytes padded = sound.substr(0, 1) + hex_bytes("590040") + sound.substr(3);

  const std::pair<Bytes, Error::Kind> cases[] = {
      {"", Error::kMalformed},
      {sound + '\0', Error::kMalformed},
      {Bytes(1'000'000, '\x81'), Error::kMalformed},
      {with("exp", Cbor::Integer{-1}), Error::kMalformed},
      {padded, Error::kNonCanonical},
      {with("iss", did_of(2).to_text()), Error::kBadSignature},
      {with("iss", KelbrantDid::of_group(7).to_text()), Error::kIssuerNotKey},
      {forged, Error::kBadSignature},
      {with("sub", did_of(2).to_text()), Error::kSubjectMismatch},
      {with("aud", did_of(2).to_text()), Error::kAudienceMismatch},
      {with("cmd", "/radizezur"), Error::kWrongCommand},
      {with("cmd", "/radizezur/publish/more"), Error::kWrongCommand},
      {with("arg", canonical_arguments(other)), Error::kArgumentsMismatch},
      {with("arg", Cbor::Map(more)), Error::kArgumentsMismatch},
      {with("arg", Cbor::Map(real)), Error::kArgumentsMismatch},
      {with("prf", Cbor::List{link}), Error::kUnsupported},
      {with("cause", link), Error::kUnsupported},
      {with("meta", Cbor::Map({{"a", true}})), Error::kUnsupported},
      {with("exp", Cbor::Integer{1} << 53), Error::kBadExpiry},
  };
  for (const auto& [bytes, kind] : cases) {
    const auto claims = verify(bytes);
    ASSERT_FALSE(claims) << kind;
    EXPECT_EQ(claims.error().kind(), kind) << claims.error().message();
  }
}

}  // namespace
}  // namespace kelbrant::authz
