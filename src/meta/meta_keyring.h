// The cluster's keys, read afresh from the node's copy of the meta state at each call. So a
// rotation counts from the next call on, and there is no copy in memory to go stale or leak.

#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "raft/net/internal_auth.h"
#include "storage/store.h"

namespace kelbrant::meta {

class MetaKeyring final : public raft::InternalRpcKeyring {
 public:
  explicit MetaKeyring(std::shared_ptr<const storage::Store> meta_store)
      : store_(std::move(meta_store)) {}

  // Both answer nothing for a key that is not 32 bytes long or whose id does not fit the two bytes
  // that sealed values have for it, and when the store cannot be read.
  std::optional<raft::KeyringKey> active_key() const override;
  std::optional<Blake3Key> key_by_id(uint32_t key_id) const override;

 private:
  const std::shared_ptr<const storage::Store> store_;
};

// For a new key of the ring.
Blake3Key random_node_key();

}  // namespace kelbrant::meta
