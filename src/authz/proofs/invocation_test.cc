#include "authz/proofs/invocation.h"

#include <numeric>

#include "authz/testing/tokens.h"
#include "base/hash/blake3.h"
#include "base/testing/test.h"
#include "base/text/hex.h"

namespace kelbrant::authz {
namespace {

// web/test/signer.mjs makes the same invocation with the console's signer, and expects the same
// hash.
TEST(Invocation, HasTheBytesThatTheConsoleSigns) {
  std::array<uint8_t, 32> seed;
  std::iota(seed.begin(), seed.end(), 1);
  const auto key = Ed25519SigningKey::from_seed(seed);
  const Cid proof{
      .codec = Cid::Codec::kDagCbor, .hash = Cid::Hash::kSha2_256, .digest = Bytes(32, 'p')};
  const Cid pack{.codec = Cid::Codec::kRaw, .hash = Cid::Hash::kBlake3, .digest = Bytes(32, 'c')};
  const Cbor::Map arguments(
      {{"group_id", "home"}, {"pack_cid", Cbor::ByteString{pack.to_bytes()}}});
  const Bytes invocation =
      Envelope::seal(key, "ucan/inv@1.0.0-rc.1",
                     Cbor::Map({{"iss", KelbrantDid::of_key(key.public_key()).to_text()},
                                {"sub", "did:kelbrant:group:7"},
                                {"cmd", "/memory/pack/read"},
                                {"arg", arguments},
                                {"prf", Cbor::List{proof}},
                                {"exp", Cbor::Integer{1'800'000'000}},
                                {"nonce", Cbor::ByteString{Bytes(12, 'n')}}}));
  EXPECT_OK(verify_envelope(invocation, key.public_key()));
  const Blake3Digest hash = blake3(invocation);
  EXPECT_EQ(to_hex(Bytes(hash.begin(), hash.end())),
            "3b0fcef13b8862eb5ceb7acf683c0b3236bc6186e4b0b35207ced7fd5bbbeea7");
}

}  // namespace
}  // namespace kelbrant::authz
