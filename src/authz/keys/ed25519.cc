#include "authz/keys/ed25519.h"

#include <algorithm>

#include <openssl/bn.h>
#include <openssl/evp.h>

#include "base/result.h"

namespace kelbrant::authz {
namespace {

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;

Number number(uint64_t value) {
  Number result(BN_new(), BN_free);
  INVARIANT(result && BN_set_word(result.get(), value) == 1, "memory for a number");
  return result;
}

using Context = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

Context new_context() {
  Context context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  INVARIANT(context, "memory for a signature");
  return context;
}

}  // namespace

// A point is given by y and the sign of x, where x² = (y² - 1) / (d y² + 1) and d = -121665/121666
// modulo p = 2²⁵⁵ - 19. So there is a point if the numerator times the denominator is a square.
bool is_ed25519_public_key(const Ed25519PublicKey& key) {
  const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> context(BN_CTX_new(), BN_CTX_free);
  const Number p = number(0), y2 = number(0), above = number(0), below = number(121666);
  Ed25519PublicKey y = key;
  y.back() &= 0x7f;
  const int square = [&] {
    if (BN_set_bit(p.get(), 255) != 1 || BN_sub_word(p.get(), 19) != 1 ||
        BN_lebin2bn(y.data(), y.size(), y2.get()) == nullptr ||
        BN_mod_sqr(y2.get(), y2.get(), p.get(), context.get()) != 1 ||
        BN_copy(above.get(), y2.get()) == nullptr ||
        BN_mod_sub(above.get(), above.get(), BN_value_one(), p.get(), context.get()) != 1 ||
        BN_mul_word(above.get(), 121666) != 1 || BN_mul_word(y2.get(), 121665) != 1 ||
        BN_mod_sub(below.get(), below.get(), y2.get(), p.get(), context.get()) != 1 ||
        BN_mod_mul(above.get(), above.get(), below.get(), p.get(), context.get()) != 1) {
      return -2;
    }
    return BN_kronecker(above.get(), p.get(), context.get());
  }();
  INVARIANT(square != -2, "memory for a calculation");
  return square >= 0;
}

bool verify_ed25519(const Ed25519PublicKey& key, const Ed25519Signature& signature,
                    ByteView message) {
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> holder(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, key.data(), key.size()),
      EVP_PKEY_free);
  const Context context = new_context();
  INVARIANT(
      holder && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, holder.get()) == 1,
      "memory for a signature check");
  return EVP_DigestVerify(context.get(), signature.data(), signature.size(),
                          reinterpret_cast<const unsigned char*>(message.data()),
                          message.size()) == 1;
}

Ed25519SigningKey Ed25519SigningKey::from_seed(std::span<const uint8_t, 32> seed) {
  std::shared_ptr<EVP_PKEY> key(
      EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), seed.size()),
      EVP_PKEY_free);
  INVARIANT(key, "every seed makes a key");
  return Ed25519SigningKey(std::move(key));
}

Ed25519PublicKey Ed25519SigningKey::public_key() const {
  Ed25519PublicKey key;
  size_t size = key.size();
  INVARIANT(EVP_PKEY_get_raw_public_key(key_.get(), key.data(), &size) == 1,
            "a key pair has a public key");
  return key;
}

Ed25519Signature Ed25519SigningKey::sign(ByteView message) const {
  const Context context = new_context();
  Ed25519Signature signature;
  size_t size = signature.size();
  INVARIANT(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key_.get()) &&
                EVP_DigestSign(context.get(), signature.data(), &size,
                               reinterpret_cast<const unsigned char*>(message.data()),
                               message.size()) == 1,
            "a key signs every message");
  return signature;
}

}  // namespace kelbrant::authz
