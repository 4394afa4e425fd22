// The packs that are mounted into groups, as searches meet them. A node without the cluster's
// catalog has none, and searches its groups alone.

#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "authz/visibility.h"
#include "edge/status.h"
#include "exec/search/legs.h"
#include "pack/mount/ready_mounts.h"
#include "service/packs/pack_service.h"
#include "storage/ids.h"

namespace kelbrant::service {

// Any thread may use it.
class MountedPacks {
 public:
  struct Mounts {
    // How many candidates to look for, so that no pack crowds out the others.
    uint64_t candidates() const { return exec::search::kLegLimit * (packs.size() + 1); }

    pack::MountedScopes packs;
    std::vector<uint32_t> shards;  // where their records lie
    // All that the search may find: the records of the groups and those of the packs.
    graph::AclScope scope;
  };

  MountedPacks(std::shared_ptr<const pack::ReadyMounts> mounts,
               std::shared_ptr<const PackCatalogFreshness> freshness)
      : mounts_(std::move(mounts)), freshness_(std::move(freshness)) {}

  // What the groups have mounted, as far as the caller may read them. `scope` are the records that
  // it finds without packs. UNAVAILABLE while the node cannot tell whether it knows the latest
  // mounts.
  edge::Result<Mounts> resolve(const authz::VisibilityFilter* caller,
                               std::span<const std::string> group_ids,
                               const graph::AclScope& scope) const;

 private:
  const std::shared_ptr<const pack::ReadyMounts> mounts_;
  const std::shared_ptr<const PackCatalogFreshness> freshness_;
};

}  // namespace kelbrant::service
