#include "authz/keys/kdoc_sealer.h"

#include <cstring>

#include "base/random.h"

namespace kelbrant::authz {
namespace {

constexpr char kVersion = 0x01;
constexpr size_t kHeaderSize = 3;
constexpr size_t kNonceSize = 16;
constexpr size_t kMaskedSize = kNonceSize + sizeof(KDoc);

KDoc mask(const Blake3Key& node_key, ByteView nonce, KDoc bytes) {
  const Blake3Digest stream = blake3_keyed(node_key, nonce);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= stream[i];
  return bytes;
}

void append_masked(Bytes& sealed, const Blake3Key& node_key, const KDoc& k_doc) {
  std::array<uint8_t, kNonceSize> nonce;
  fill_secure_random(nonce);
  sealed += as_view(nonce);
  sealed += as_view(mask(node_key, as_view(nonce), k_doc));
}

KDoc unmask(const Blake3Key& node_key, ByteView nonce_and_masked) {
  KDoc masked;
  std::memcpy(masked.data(), nonce_and_masked.data() + kNonceSize, masked.size());
  return mask(node_key, nonce_and_masked.substr(0, kNonceSize), masked);
}

}  // namespace

std::optional<Bytes> NodeKeySealer::seal(const KDoc& k_doc) const {
  Bytes sealed;
  append_masked(sealed, node_key_, k_doc);
  return sealed;
}

std::optional<KDoc> NodeKeySealer::unseal(ByteView sealed) const {
  if (sealed.size() != kMaskedSize) return std::nullopt;
  return unmask(node_key_, sealed);
}

Bytes seal_kdoc_versioned(const Blake3Key& node_key, uint16_t key_id, const KDoc& k_doc) {
  Bytes sealed(1, kVersion);
  append_be(sealed, key_id);
  append_masked(sealed, node_key, k_doc);
  return sealed;
}

std::optional<uint16_t> kdoc_key_id(ByteView sealed) {
  if (sealed.size() != kHeaderSize + kMaskedSize || sealed.front() != kVersion) return std::nullopt;
  return load_be<uint16_t>(sealed.data() + 1);
}

std::optional<KDoc> unseal_kdoc_versioned(const Blake3Key& node_key, ByteView sealed) {
  if (!kdoc_key_id(sealed)) return std::nullopt;
  return unmask(node_key, sealed.substr(kHeaderSize));
}

}  // namespace kelbrant::authz
