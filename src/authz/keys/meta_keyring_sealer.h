// Encrypts the secrets that the cluster stores, under the keys of its key ring: API keys and
// sign-in tokens of model providers, and the keys of documents. Any node can decrypt what another
// has sealed, also after a key rotation, as long as the old key stays in the ring.
//
// It caches no keys, so a rotation counts from the next call on. Any thread may call it.

#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "authz/keys/kdoc_sealer.h"
#include "base/bytes.h"
#include "raft/net/internal_auth.h"

namespace kelbrant::authz {

class MetaKeyringSealer final : public KDocSealer {
 public:
  // Usually over a `meta::MetaKeyring`.
  explicit MetaKeyringSealer(std::shared_ptr<const raft::InternalRpcKeyring> keyring)
      : keyring_(std::move(keyring)) {}

  // 0x01, the id of the key (big-endian), a fresh nonce of 12 bytes, and the plaintext encrypted
  // and authenticated with ChaCha20-Poly1305: 31 bytes more than the plaintext. Nothing while the
  // ring has no active key, as on a cluster that has only just been started.
  std::optional<Bytes> seal_secret(ByteView plaintext) const;

  // Nothing for bytes that were altered, or sealed under a key that this node does not know.
  std::optional<Bytes> unseal_secret(ByteView sealed) const;

  std::optional<Bytes> seal(const KDoc& k_doc) const override;
  std::optional<KDoc> unseal(ByteView sealed) const override;

 private:
  const std::shared_ptr<const raft::InternalRpcKeyring> keyring_;
};

}  // namespace kelbrant::authz
