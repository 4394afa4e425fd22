// Keys for nodes that sign what they ask of each other.

#pragma once

#include "raft/net/internal_auth.h"

namespace kelbrant::raft {

// Holds one key for ever.
struct FixedKeyring final : InternalRpcKeyring {
  std::optional<KeyringKey> active_key() const override { return KeyringKey{1, {7}}; }
  std::optional<Blake3Key> key_by_id(uint32_t) const override { return Blake3Key{7}; }
};

}  // namespace kelbrant::raft
