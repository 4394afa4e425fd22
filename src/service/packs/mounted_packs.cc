#include "service/packs/mounted_packs.h"

#include <set>

namespace kelbrant::service {

edge::Result<MountedPacks::Mounts> MountedPacks::resolve(const authz::VisibilityFilter* caller,
                                                         std::span<const std::string> group_ids,
                                                         const graph::AclScope& scope) const {
  if (group_ids.empty()) return Mounts();
  if (!freshness_->ensure_fresh()) {
    return fail(edge::unavailable("Radizezur catalog freshness unavailable"));
  }
  std::vector<std::string> readable(group_ids.begin(), group_ids.end());
  if (caller) {
    std::erase_if(readable,
                  [&](const std::string& group_id) { return !caller->may_read_group(group_id); });
  }
  Mounts mounts{.packs = TRY(mounts_->of_groups(readable))};
  if (mounts.packs.empty()) return mounts;
  std::vector<storage::AclTag> tags;
  std::set<uint32_t> shards;
  for (const auto& [scope_id, mount] : mounts.packs) {
    tags.push_back({storage::AclTag::Kind::kPackScope, scope_id});
    shards.insert(mount.pack->content_shard);
  }
  mounts.scope = graph::AclScope(scope).with(std::move(tags));
  mounts.shards.assign(shards.begin(), shards.end());
  return mounts;
}

}  // namespace kelbrant::service
