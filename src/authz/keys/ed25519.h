// The keys of the custodian, its operators and agents: Ed25519 as in RFC 8032.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include <openssl/types.h>

#include "base/bytes.h"

namespace kelbrant::authz {

using Ed25519PublicKey = std::array<uint8_t, 32>;
using Ed25519Signature = std::array<uint8_t, 64>;

// Whether the bytes are a point of the curve. No signature verifies against other bytes, so this
// check finds a mistyped key before anybody relies on it.
bool is_ed25519_public_key(const Ed25519PublicKey& key);

// Whether the holder of the key has signed the message.
bool verify_ed25519(const Ed25519PublicKey& key, const Ed25519Signature& signature,
                    ByteView message);

// A key pair. OpenSSL holds the secret half, and wipes it when the key is destroyed.
class Ed25519SigningKey {
 public:
  static Ed25519SigningKey from_seed(std::span<const uint8_t, 32> seed);

  Ed25519PublicKey public_key() const;
  Ed25519Signature sign(ByteView message) const;

 private:
  explicit Ed25519SigningKey(std::shared_ptr<EVP_PKEY> key) : key_(std::move(key)) {}

  std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace kelbrant::authz
