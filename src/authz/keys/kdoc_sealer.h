// Encrypts `K_doc`, the key with which clients prove that they hold a document's bytes. Whoever
// reads it could pass for a holder, so it is stored only under a key of the node or the cluster.

#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/hash/blake3.h"

namespace kelbrant::authz {

using KDoc = std::array<uint8_t, 32>;

// Any thread may call it.
class KDocSealer {
 public:
  virtual ~KDocSealer() = default;

  // Nothing while there is no key to seal with.
  virtual std::optional<Bytes> seal(const KDoc& k_doc) const = 0;

  // Nothing for malformed bytes or an unknown sealing key. The encryption is not authenticated:
  // altered bytes give a wrong `K_doc`, with which no proof verifies.
  virtual std::optional<KDoc> unseal(ByteView sealed) const = 0;
};

// Seals with one key, for a node without a cluster. A sealed key is a nonce of 16 bytes and the
// masked key.
class NodeKeySealer final : public KDocSealer {
 public:
  explicit NodeKeySealer(const Blake3Key& node_key) : node_key_(node_key) {}

  std::optional<Bytes> seal(const KDoc& k_doc) const override;
  std::optional<KDoc> unseal(ByteView sealed) const override;

 private:
  const Blake3Key node_key_;
};

// The form of `MetaKeyringSealer`: 0x01, the id of the sealing key (big-endian), a nonce of 16
// bytes and the masked key. The readers return nothing for any other form.
Bytes seal_kdoc_versioned(const Blake3Key& node_key, uint16_t key_id, const KDoc& k_doc);
std::optional<uint16_t> kdoc_key_id(ByteView sealed);
std::optional<KDoc> unseal_kdoc_versioned(const Blake3Key& node_key, ByteView sealed);

}  // namespace kelbrant::authz
