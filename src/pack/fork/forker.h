// Copies records of an installed pack into a group. The copies outlive the pack. Repeating the
// request finishes a fork that was interrupted.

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

// The most bytes that so many records can take when they are read from a shard. LIMIT_EXCEEDED for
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

  // The caller has checked the client's right to the group, and refreshed the catalog. The group
  // must have mounted the pack, unless `allows_unmounted`.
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
