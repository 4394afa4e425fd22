// The revoked delegations of the cluster.

#pragma once

#include "base/bytes.h"
#include "edge/status.h"

namespace kelbrant::authz {

class RevocationSet {
 public:
  virtual ~RevocationSet() = default;

  // Fails when the list cannot be read. Nothing passes the gate then.
  virtual edge::Result<bool> is_revoked(ByteView cid) const = 0;
};

}  // namespace kelbrant::authz
