#include "authz/proofs/publication.h"

#include "authz/testing/tokens.h"
#include "base/testing/test.h"

namespace kelbrant::authz {
namespace {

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

Result<PublicationClaims, PublicationError> verify(ByteView bytes) {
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

  const std::pair<Bytes, PublicationError::Kind> cases[] = {
      {"", PublicationError::kMalformed},
      {sound + '\0', PublicationError::kMalformed},
      {Bytes(1'000'000, '\x81'), PublicationError::kMalformed},
      {with("exp", Cbor::Integer{-1}), PublicationError::kMalformed},
      {padded, PublicationError::kNonCanonical},
      {with("iss", did_of(2).to_text()), PublicationError::kBadSignature},
      {with("iss", KelbrantDid::of_group(7).to_text()), PublicationError::kIssuerNotKey},
      {forged, PublicationError::kBadSignature},
      {with("sub", did_of(2).to_text()), PublicationError::kSubjectMismatch},
      {with("aud", did_of(2).to_text()), PublicationError::kAudienceMismatch},
      {with("cmd", "/radizezur"), PublicationError::kWrongCommand},
      {with("cmd", "/radizezur/publish/more"), PublicationError::kWrongCommand},
      {with("arg", canonical_arguments(other)), PublicationError::kArgumentsMismatch},
      {with("arg", Cbor::Map(more)), PublicationError::kArgumentsMismatch},
      {with("arg", Cbor::Map(real)), PublicationError::kArgumentsMismatch},
      {with("prf", Cbor::List{link}), PublicationError::kUnsupported},
      {with("cause", link), PublicationError::kUnsupported},
      {with("meta", Cbor::Map({{"a", true}})), PublicationError::kUnsupported},
      {with("exp", Cbor::Integer{1} << 53), PublicationError::kBadExpiry},
  };
  for (const auto& [bytes, kind] : cases) {
    const auto claims = verify(bytes);
    ASSERT_FALSE(claims) << kind;
    EXPECT_EQ(claims.error().kind(), kind) << claims.error().message();
  }
}

}  // namespace
}  // namespace kelbrant::authz
