// The key that proves possession of a document, `K_doc`, follows from the document's bytes. So the
// server keeps it only sealed, under a key of the node or of the cluster.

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

  // Nothing for what no known key has sealed. The form has no tag: altered bytes give a wrong key,
  // with which no proof verifies.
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

// 0x01, the id of the sealing key (big-endian), a nonce of 16 bytes and the masked key. A blob of
// another form gives nothing.
Bytes seal_kdoc_versioned(const Blake3Key& node_key, uint16_t key_id, const KDoc& k_doc);
std::optional<uint16_t> kdoc_key_id(ByteView sealed);
std::optional<KDoc> unseal_kdoc_versioned(const Blake3Key& node_key, ByteView sealed);

}  // namespace kelbrant::authz
