// Removes installed packs, for good: a removed pack can never be installed again.
//
// First its row in the catalog says that it is being deleted, then all that it has in its shard is
// wiped (exec/wipe.h), and at last the row says that it is gone. Each step is idempotent, so a
// later call can finish a removal that was interrupted.

#pragma once

#include <memory>
#include <utility>

#include "base/bytes.h"
#include "cluster/coordinator.h"
#include "pack/fault.h"
#include "pack/install/catalog.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class PackRemover {
 public:
  PackRemover(std::shared_ptr<const cluster::Coordinator> coordinator, PackCatalog catalog)
      : coordinator_(std::move(coordinator)), catalog_(std::move(catalog)) {}

  // Removes a pack that no group mounts, and returns its last row. Only on the node that leads the
  // pack's shard; any other one changes nothing.
  InstallResult<pb::InstalledPack> remove(ByteView cid) const;

  // Finishes a removal, or removes a failed install. Does nothing if the install's row has changed
  // since it was read.
  InstallResult<> cleanup(const pb::InstalledPack& pack) const;

 private:
  InstallResult<> require_unmounted(ByteView cid) const;
  // The pack's row must say that it is being deleted.
  InstallResult<pb::InstalledPack> wipe(pb::InstalledPack pack) const;

  const std::shared_ptr<const cluster::Coordinator> coordinator_;
  const PackCatalog catalog_;
};

}  // namespace kelbrant::pack
