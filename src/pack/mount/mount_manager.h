// Mounts packs in groups, and unmounts them. A mount is one row of the cluster's catalog, and the
// meta group decides what wins when several change it.

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/result.h"
#include "meta/meta_group.h"
#include "wire/pb/pack.h"
#include "wire/status.h"

namespace kelbrant::pack {

// Any thread may use it. Failures are ready to be returned to the client.
class PackMountManager {
 public:
  explicit PackMountManager(std::shared_ptr<const meta::MetaGroup> group,
                            const Clock& clock = Clock::system())
      : group_(std::move(group)), clock_(clock) {}

  template <typename T = void>
  using Result = kelbrant::Result<T, wire::Status>;

  // The request of a member of the group, whose key is `by_did`. A pack that the group has mounted
  // already gets the new weight and permission.
  Result<pb::PackMount> mount(const pb::MountPackRequest& request, std::string_view by_did) const;

  // Succeeds for a pack that is not mounted.
  Result<> unmount(const std::string& group_id, const Bytes& cid) const;

  // In the order of their CIDs.
  Result<pb::ListMountsResponse> list_page(const pb::ListMountsRequest& request) const;

 private:
  // The pack, if it can be mounted.
  Result<pb::InstalledPack> read_ready(ByteView cid) const;

  const std::shared_ptr<const meta::MetaGroup> group_;
  const Clock& clock_;
};

}  // namespace kelbrant::pack
