#include "service/packs/mounted_packs.h"

#include <set>

namespace kelbrant::service {

edge::Result<MountedPacks::Mounts> MountedPacks::resolve(
    const authz::VisibilityFilter* caller, std::span<const std::string> group_ids,
    const std::vector<storage::AclTag>& scope) const {
  using storage::AclTag;
  if (group_ids.empty()) return Mounts();
  if (!freshness_->ensure_fresh()) {
    return fail(edge::unavailable("Radizezur catalog freshness unavailable"));
  }
  std::vector<std::string> readable(group_ids.begin(), group_ids.end());
  if (caller) {
    std::erase_if(readable, [&](const std::string& group_id) {
      return std::ranges::count(caller->groups, AclTag::group_for(group_id).id) == 0;
    });
  }
  Mounts mounts{.packs = TRY(mounts_->of_groups(readable))};
  if (mounts.packs.empty()) return mounts;
  mounts.scope = scope;
  std::set<uint32_t> shards;
  for (const auto& [scope_id, mount] : mounts.packs) {
    mounts.scope.push_back({AclTag::Kind::kPackScope, scope_id});
    shards.insert(mount.pack->content_shard);
  }
  mounts.shards.assign(shards.begin(), shards.end());
  return mounts;
}

}  // namespace kelbrant::service
