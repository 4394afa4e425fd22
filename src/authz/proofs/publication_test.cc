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

Result<PublicationClaims> verify(ByteView bytes) {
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

  const std::pair<Bytes, std::string> cases[] = {
      {"", "byte 0: "},
      {sound + '\0', "DAG-CBOR"},
      {Bytes(1'000'000, '\x81'), "DAG-CBOR"},
      {with("exp", Cbor::Integer{-1}), "`exp` is missing or of the wrong kind"},
      {padded, "a number is not minimal"},
      {with("iss", did_of(2).to_text()), "the issuer has not signed this"},
      {with("iss", KelbrantDid::of_group(7).to_text()), "the issuer has no key"},
      {forged, "the issuer has not signed this"},
      {with("sub", did_of(2).to_text()), "the subject is not the issuer"},
      {with("aud", did_of(2).to_text()), "the audience is not the issuer"},
      {with("cmd", "/radizezur"), "the command is not /radizezur/publish"},
      {with("cmd", "/radizezur/publish/more"), "the command is not /radizezur/publish"},
      {with("arg", canonical_arguments(other)), "this was signed for another pack"},
      {with("arg", Cbor::Map(more)), "this was signed for another pack"},
      {with("arg", Cbor::Map(real)), "this was signed for another pack"},
      {with("prf", Cbor::List{link}), "an attestation has no proofs, cause or metadata"},
      {with("cause", link), "an attestation has no proofs, cause or metadata"},
      {with("meta", Cbor::Map({{"a", true}})), "an attestation has no proofs, cause or metadata"},
      {with("exp", Cbor::Integer{1} << 53), "the expiry is out of range"},
  };
  for (const auto& [bytes, why] : cases) {
    EXPECT_THAT(error_text(verify(bytes)), testing::HasSubstr(why));
  }
}

}  // namespace
}  // namespace kelbrant::authz
