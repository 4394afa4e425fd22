// The packs that groups have mounted and can use, as searches and listings meet them.
//
// The rows of the catalog are checked against each other here, and nowhere else. One that does not
// fit is left out and reported on standard error; it never fails a read.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "base/threads/mutex.h"
#include "meta/rows.h"
#include "pack/fault.h"
#include "wire/pb/pack.h"
#include "wire/status.h"

namespace kelbrant::pack {

// For a request about packs, when a row of the catalog could not be read.
std::unexpected<wire::Status> catalog_unreadable();

// When a group, or the groups of a search, would have more mounts than `meta::kMaxMounts`.
std::unexpected<PackFault> too_many_mounts();

struct ReadyMount {
  pb::PackMount mount;                            // enabled, with a weight in [0, 1]
  std::shared_ptr<const pb::InstalledPack> pack;  // in state READY, with the mount's CID and scope
};

// What several groups have mounted, each pack once, by its scope id.
using MountedScopes = std::map<uint64_t, ReadyMount>;

// Any thread may use it. Failures are ready to be returned to the client: LIMIT_EXCEEDED for too
// many mounts, or that the catalog could not be read.
class ReadyMounts {
 public:
  // The replica of the meta group on this node, which may be behind.
  explicit ReadyMounts(std::shared_ptr<const meta::Store> catalog) : catalog_(std::move(catalog)) {}

  template <typename T>
  using Result = kelbrant::Result<T, wire::Status>;
  using Mounts = std::shared_ptr<const std::vector<ReadyMount>>;

  // In the order of their CIDs.
  Result<Mounts> of_group(std::string_view group_id) const EXCLUDES(mutex_);

  // If several groups have mounted a pack, their lowest trust and strictest permission apply.
  Result<MountedScopes> of_groups(std::span<const std::string> group_ids) const EXCLUDES(mutex_);

 private:
  Result<Mounts> resolve(std::string_view group_id) const;

  const std::shared_ptr<const meta::Store> catalog_;

  // A cache for `of_group`, which is cleared when the catalog's applied index moves.
  mutable Mutex mutex_;
  mutable uint64_t applied_ GUARDED_BY(mutex_) = 0;
  mutable std::map<std::string, Mounts, std::less<>> resolved_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::pack
