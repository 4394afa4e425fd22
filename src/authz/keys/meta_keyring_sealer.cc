#include "authz/keys/meta_keyring_sealer.h"

#include <limits>

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include "base/random.h"

namespace kelbrant::authz {
namespace {

constexpr char kVersion = 0x01;
constexpr size_t kHeaderSize = 3;
constexpr size_t kNonceSize = 12;
constexpr size_t kTagSize = 16;
constexpr size_t kOverhead = kHeaderSize + kNonceSize + kTagSize;

// Hashed with the node key, this label gives the cipher key. Document keys are masked with the same
// keyed hash of 16-byte nonces; as the label has another length, the two uses never collide.
constexpr std::string_view kSecretLabel = "kelbrant:secrets:v1";
static_assert(kSecretLabel.size() == 19);

using Context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

const uint8_t* octets(ByteView bytes) { return reinterpret_cast<const uint8_t*>(bytes.data()); }
uint8_t* octets(char* bytes) { return reinterpret_cast<uint8_t*>(bytes); }

// A context that encrypts or decrypts secrets of this node key, or null.
Context secret_cipher(const Blake3Key& node_key, ByteView nonce, bool encrypt) {
  Blake3Digest key = blake3_keyed(node_key, kSecretLabel);
  Context context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  if (context && EVP_CipherInit_ex(context.get(), EVP_chacha20_poly1305(), nullptr, key.data(),
                                   octets(nonce), encrypt) != 1) {
    context.reset();
  }
  OPENSSL_cleanse(key.data(), key.size());
  return context;
}

bool fits_cipher(ByteView text) { return text.size() <= std::numeric_limits<int>::max(); }

}  // namespace

std::optional<Bytes> MetaKeyringSealer::seal_secret(ByteView plaintext) const {
  const auto active = keyring_->active_key();
  if (!active || !fits_cipher(plaintext)) return std::nullopt;

  Bytes sealed(plaintext.size() + kOverhead, '\0');
  char* const nonce = sealed.data() + kHeaderSize;
  char* const ciphertext = nonce + kNonceSize;
  sealed.front() = kVersion;
  store_be(sealed.data() + 1, static_cast<uint16_t>(active->id));
  fill_secure_random({octets(nonce), kNonceSize});

  const Context context = secret_cipher(active->key, {nonce, kNonceSize}, true);
  int written = 0;
  if (!context ||
      EVP_EncryptUpdate(context.get(), octets(ciphertext), &written, octets(plaintext),
                        static_cast<int>(plaintext.size())) != 1 ||
      EVP_EncryptFinal_ex(context.get(), octets(ciphertext) + written, &written) != 1 ||
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize,
                          ciphertext + plaintext.size()) != 1) {
    return std::nullopt;
  }
  return sealed;
}

std::optional<Bytes> MetaKeyringSealer::unseal_secret(ByteView sealed) const {
  if (sealed.size() < kOverhead || sealed.front() != kVersion || !fits_cipher(sealed)) {
    return std::nullopt;
  }
  const auto node_key = keyring_->key_by_id(load_be<uint16_t>(sealed.data() + 1));
  if (!node_key) return std::nullopt;

  const ByteView nonce = sealed.substr(kHeaderSize, kNonceSize);
  const ByteView ciphertext = sealed.substr(kHeaderSize + kNonceSize, sealed.size() - kOverhead);
  Bytes tag(sealed.substr(sealed.size() - kTagSize));

  const Context context = secret_cipher(*node_key, nonce, false);
  Bytes plaintext(ciphertext.size(), '\0');
  int written = 0;
  const bool authentic =
      context &&
      EVP_DecryptUpdate(context.get(), octets(plaintext.data()), &written, octets(ciphertext),
                        static_cast<int>(ciphertext.size())) == 1 &&
      EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, tag.data()) == 1 &&
      EVP_DecryptFinal_ex(context.get(), octets(plaintext.data()) + written, &written) == 1;
  if (authentic) return plaintext;
  OPENSSL_cleanse(plaintext.data(), plaintext.size());
  return std::nullopt;
}

std::optional<Bytes> MetaKeyringSealer::seal(const KDoc& k_doc) const {
  const auto active = keyring_->active_key();
  if (!active) return std::nullopt;
  return seal_kdoc_versioned(active->key, static_cast<uint16_t>(active->id), k_doc);
}

std::optional<KDoc> MetaKeyringSealer::unseal(ByteView sealed) const {
  const auto key_id = kdoc_key_id(sealed);
  const auto node_key = key_id ? keyring_->key_by_id(*key_id) : std::nullopt;
  return node_key ? unseal_kdoc_versioned(*node_key, sealed) : std::nullopt;
}

}  // namespace kelbrant::authz
