// Gives back installed packs as they were published. The shard that holds a pack's records also
// holds its file; any node can read it, from its own replica or from the shard's leader.

#pragma once

#include <memory>
#include <utility>

#include "base/bytes.h"
#include "cluster/coordinator.h"
#include "edge/status.h"
#include "pack/fault.h"
#include "pack/format/canonical_pack.h"
#include "pack/format/limits.h"
#include "pack/install/catalog.h"
#include "raft/net/shard_host.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Any number of threads may read at once.
class PackArtifactReader {
 public:
  PackArtifactReader(std::shared_ptr<const raft::ShardHost> host,
                     std::shared_ptr<const cluster::Coordinator> coordinator, PackCatalog catalog,
                     const PackLimits& limits)
      : host_(std::move(host)),
        coordinator_(std::move(coordinator)),
        catalog_(std::move(catalog)),
        limits_(limits) {}

  // Whole, in memory. kNotReady unless the pack's install has ended; kDigestMismatch if what is
  // stored is no longer the pack that the catalog describes.
  InstallResult<CanonicalPack> canonical_pack(ByteView cid) const;

 private:
  InstallResult<CanonicalPack> read_here(const pb::InstalledPack& pack, uint64_t max_bytes) const;
  InstallResult<CanonicalPack> read_from(raft::NodeId leader, const pb::InstalledPack& pack,
                                         uint64_t max_bytes) const;
  InstallResult<CanonicalPack> parse(const File& file) const;

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<const cluster::Coordinator> coordinator_;
  const PackCatalog catalog_;
  const PackLimits limits_;
};

}  // namespace kelbrant::pack
