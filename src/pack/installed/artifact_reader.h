// Gives back installed packs as they were published. The shard that holds a pack's records also
// holds its file; any node can read it, from its own replica or from the shard's leader.

#pragma once

#include <memory>
#include <stop_token>
#include <utility>

#include "base/bytes.h"
#include "pack/fault.h"
#include "pack/format/canonical_pack.h"
#include "pack/install/installer.h"
#include "raft/net/shard_host.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Any number of threads may read at once.
class PackArtifactReader {
 public:
  PackArtifactReader(std::shared_ptr<const raft::ShardHost> host,
                     std::shared_ptr<PackInstaller> installer)
      : host_(std::move(host)), installer_(std::move(installer)) {}

  // Makes sure that the pack is ready, by resuming its install if that was interrupted.
  InstallResult<> recover_target(ByteView cid, const std::stop_token& stop = {}) const;

  // Whole, in memory. kNotReady unless the pack's install has ended; kDigestMismatch if what is
  // stored is no longer the pack that the catalog describes.
  InstallResult<CanonicalPack> canonical_pack(ByteView cid) const;

 private:
  InstallResult<CanonicalPack> read_here(const pb::InstalledPack& pack, uint64_t max_bytes) const;
  InstallResult<CanonicalPack> read_from(raft::NodeId leader, const pb::InstalledPack& pack,
                                         uint64_t max_bytes) const;
  InstallResult<CanonicalPack> parse(const File& file) const;

  const std::shared_ptr<const raft::ShardHost> host_;
  const std::shared_ptr<PackInstaller> installer_;
};

}  // namespace kelbrant::pack
