// Copies records of an installed pack into a group, as memory of its own. What was copied stays
// when the pack goes. A fork that broke off is finished by the same request.

#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <string_view>
#include <utility>

#include "base/clock.h"
#include "cluster/coordinator.h"
#include "edge/status.h"
#include "meta/meta_group.h"
#include "pack/fork/selection.h"
#include "pack/format/limits.h"
#include "pack/mount/ready_mounts.h"
#include "raft/net/shard_host.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// The most that the records of a pack can take when they are read from a shard. LIMIT_EXCEEDED for
// none, or more than the limits allow.
edge::Result<uint64_t> source_read_byte_ceiling(uint64_t records, const PackLimits& limits);

// Any number of threads may share one.
class PackForker {
 public:
  struct Parts {
    std::shared_ptr<cluster::Coordinator> coordinator;
    std::shared_ptr<const meta::MetaGroup> meta;
    std::shared_ptr<const ReadyMounts> mounts;
    std::shared_ptr<const raft::ShardHost> host;
    PackLimits limits;
  };

  explicit PackForker(Parts parts, const Clock& clock = Clock::system())
      : parts_(std::move(parts)), clock_(clock) {}

  // For a caller with a right to the group, after the catalog has been made fresh. The group must
  // have mounted the pack, unless the caller's own rights name it.
  edge::Result<pb::ForkPackResponse> fork(const pb::ForkPackRequest& request, bool allows_unmounted,
                                          const std::stop_token& stop = {}) const;

 private:
  edge::Result<std::shared_ptr<const pb::InstalledPack>> find_source(
      const pb::ForkPackRequest& request, bool allows_unmounted) const;
  edge::Result<SelectedRecords> read_source(const pb::InstalledPack& pack,
                                            const pb::ForkPackRequest& request) const;
  edge::Result<> read_from(raft::NodeId leader, pb::PackSourceReadReq request,
                           ForkSelection& selection) const;

  const Parts parts_;
  const Clock& clock_;
};

}  // namespace kelbrant::pack
