#include "authz/keys/ed25519.h"

#include "base/testing/test.h"
#include "base/text/hex.h"

namespace kelbrant::authz {
namespace {

template <size_t kSize>
std::array<uint8_t, kSize> array_of(std::string_view digits) {
  const Bytes bytes = hex_bytes(digits);
  std::array<uint8_t, kSize> array{};
  std::ranges::copy(bytes, array.begin());
  return array;
}

// The second test of RFC 8032.
TEST(Ed25519, DerivesAndSignsAsTheStandardSays) {
  const auto key = Ed25519SigningKey::from_seed(
      array_of<32>("4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb"));
  EXPECT_EQ(key.public_key(),
            array_of<32>("3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c"));
  EXPECT_EQ(key.sign("r"),
            array_of<64>("92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
                         "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00"));
}

// Half of all byte strings are points: those whose curve equation has a solution.
TEST(Ed25519, TellsKeysFromOtherBytes) {
  for (uint8_t seed = 0; seed < 50; ++seed) {
    const std::array<uint8_t, 32> bytes{seed};
    EXPECT_TRUE(is_ed25519_public_key(Ed25519SigningKey::from_seed(bytes).public_key()));
  }
  EXPECT_TRUE(is_ed25519_public_key({1}));  // the neutral element
  EXPECT_FALSE(is_ed25519_public_key({2}));
  EXPECT_FALSE(is_ed25519_public_key({7}));
}

}  // namespace
}  // namespace kelbrant::authz
