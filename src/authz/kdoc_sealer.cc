#include "authz/kdoc_sealer.h"

#include <cstring>

#include "base/random.h"

namespace kelbrant::authz {
namespace {

constexpr char kVersion = 0x01;
constexpr size_t kHeaderSize = 3;
constexpr size_t kNonceSize = 16;
constexpr size_t kSealedSize = kHeaderSize + kNonceSize + sizeof(KDoc);

KDoc mask(const Blake3Key& node_key, ByteView nonce, KDoc bytes) {
  const Blake3Digest stream = blake3_keyed(node_key, nonce);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= stream[i];
  return bytes;
}

}  // namespace

Bytes seal_kdoc_versioned(const Blake3Key& node_key, uint16_t key_id, const KDoc& k_doc) {
  std::array<uint8_t, kNonceSize> nonce;
  fill_secure_random(nonce);
  Bytes sealed(1, kVersion);
  sealed.reserve(kSealedSize);
  append_be(sealed, key_id);
  sealed += as_view(nonce);
  return sealed += as_view(mask(node_key, as_view(nonce), k_doc));
}

std::optional<uint16_t> kdoc_key_id(ByteView sealed) {
  if (sealed.size() != kSealedSize || sealed.front() != kVersion) return std::nullopt;
  return load_be<uint16_t>(sealed.data() + 1);
}

std::optional<KDoc> unseal_kdoc_versioned(const Blake3Key& node_key, ByteView sealed) {
  if (!kdoc_key_id(sealed)) return std::nullopt;
  KDoc masked;
  std::memcpy(masked.data(), sealed.data() + kHeaderSize + kNonceSize, masked.size());
  return mask(node_key, sealed.substr(kHeaderSize, kNonceSize), masked);
}

}  // namespace kelbrant::authz
