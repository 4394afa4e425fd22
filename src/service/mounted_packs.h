// The packs that are mounted into groups, as searches meet them. A node that has none of them
// searches its groups alone.

#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "authz/visibility.h"
#include "cluster/search_fanout.h"
#include "edge/status.h"
#include "wire/pb/memory.h"

namespace kelbrant::service {

// Any thread may use it.
class MountedPacks {
 public:
  struct Mounts {
    std::vector<uint32_t> shards;  // where the packs' records lie; none if nothing is mounted
    size_t packs = 0;
    // All that the search may find: the records of the groups and those of the packs.
    std::vector<storage::AclTag> scope;
  };

  struct Context {
    std::string text;
    std::vector<pb::PackContextItem> items;
  };

  virtual ~MountedPacks() = default;

  // What the groups have mounted and the caller may see. `scope` are the records that it finds
  // without packs. Fails while the node cannot tell whether it knows the latest mounts.
  virtual edge::Result<Mounts> resolve(const authz::VisibilityFilter* caller,
                                       std::span<const std::string> group_ids,
                                       const std::vector<storage::AclTag>& scope) = 0;

  // Merges what was found, and says of each result which pack it comes from. Limit 0 is none.
  virtual std::vector<pb::ScoredResult> results(std::vector<cluster::HydratedResult> found,
                                                const Mounts& mounts, bool explain,
                                                uint32_t limit) = 0;

  // The same as a text for an agent's prompt.
  virtual Context context(std::vector<cluster::HydratedResult> found, const Mounts& mounts) = 0;

  // How many candidates to look for, so that no pack crowds out the others.
  static uint64_t candidates(const Mounts& mounts) {
    return exec::search::kLegLimit * (std::min<size_t>(mounts.packs, 256) + 1);
  }
};

}  // namespace kelbrant::service
