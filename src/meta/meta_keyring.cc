#include "meta/meta_keyring.h"

#include <algorithm>
#include <limits>

#include "base/random.h"
#include "meta/rows.h"

namespace kelbrant::meta {
namespace {

std::optional<pb::Keyring> read_ring(const Store& store) {
  Txn txn = store.begin();
  return read_keyring(txn, store).value_or(std::nullopt);
}

std::optional<Blake3Key> find_key(const pb::Keyring& ring, uint32_t key_id) {
  Blake3Key key;
  const Bytes* const bytes = ring.keys.get(key_id);
  if (key_id > std::numeric_limits<uint16_t>::max() || !bytes || bytes->size() != key.size()) {
    return std::nullopt;
  }
  std::ranges::copy(*bytes, key.begin());
  return key;
}

}  // namespace

std::optional<raft::KeyringKey> MetaKeyring::active_key() const {
  const auto ring = read_ring(*store_);
  if (!ring) return std::nullopt;
  const auto key = find_key(*ring, ring->active_key_id);
  if (!key) return std::nullopt;
  return raft::KeyringKey{ring->active_key_id, *key};
}

std::optional<Blake3Key> MetaKeyring::key_by_id(uint32_t key_id) const {
  const auto ring = read_ring(*store_);
  return ring ? find_key(*ring, key_id) : std::nullopt;
}

Blake3Key random_node_key() {
  Blake3Key key;
  fill_secure_random(key);
  return key;
}

}  // namespace kelbrant::meta
