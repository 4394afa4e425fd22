// MountPack, UnmountPack and ListMounts: which packs answer in a group's searches. Any member of a
// group may change that.

#include <functional>
#include <memory>
#include <string>

#include "authz/proofs/invocation.h"
#include "pack/mount/mount_manager.h"
#include "service/packs/pack_service.h"

namespace kelbrant::service {
namespace {

using Mounts = std::shared_ptr<const pack::PackMountManager>;
using Packs = std::shared_ptr<const PackService>;

// What all three ask before they look at anything else.
edge::Result<const pack::PackMountManager*> require_mounts(const Mounts& mounts,
                                                           const authz::VisibilityFilter& filter,
                                                           std::string_view group_id) {
  TRY(require_group_authority(filter, group_id));
  if (!mounts) return pack::refuse(pack::PackFault::Code::kNotReady);
  return mounts.get();
}

// The gate has verified the invocation of a call that has a filter.
edge::Result<std::string> principal_of(const edge::Call& call) {
  const auto token = call.metadata().binary(authz::kInvocationKey);
  if (!token) return fail(edge::unauthenticated("invalid UCAN invocation encoding"));
  if (!*token) return fail(edge::unauthenticated("MountPack requires a UCAN invocation"));
  const auto invocation = authz::Invocation::decode(**token);
  if (!invocation) return fail(edge::unauthenticated("invalid UCAN invocation"));
  return invocation->issuer.to_text();
}

edge::Result<pb::PackMount> mount(const Mounts& mounts, const Packs& packs, const edge::Call& call,
                                  const pb::MountPackRequest& request) {
  const auto* filter = TRY(verified_caller(call, "MountPack"));
  const std::string principal = TRY(principal_of(call));
  const auto* manager = TRY(require_mounts(mounts, *filter, request.group_id));
  TRY(require_pack_authority(call, request.pack_cid));
  TRY(packs->ensure_catalog_fresh());
  return manager->mount(request, principal);
}

edge::Result<pb::UnmountPackResponse> unmount(const Mounts& mounts, const edge::Call& call,
                                              const pb::UnmountPackRequest& request) {
  const auto* filter = TRY(verified_caller(call, "UnmountPack"));
  const auto* manager = TRY(require_mounts(mounts, *filter, request.group_id));
  TRY(require_pack_authority(call, request.pack_cid));
  TRY(manager->unmount(request.group_id, request.pack_cid));
  return pb::UnmountPackResponse{request.pack_cid};
}

edge::Result<pb::ListMountsResponse> list(const Mounts& mounts, const Packs& packs,
                                          const edge::Call& call,
                                          const pb::ListMountsRequest& request) {
  const auto* filter = TRY(verified_caller(call, "ListMounts"));
  const auto* manager = TRY(require_mounts(mounts, *filter, request.group_id));
  TRY(packs->ensure_catalog_fresh());
  auto page = TRY(manager->list_page(request));
  std::erase_if(page.mounts, [&](const pb::PackMount& mount) {
    return !require_pack_authority(call, mount.pack_cid);
  });
  return page;
}

}  // namespace

void pack_mount_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.packs) return;
  const auto mounts = node.pack_mounts;
  routes.add(pb::PackService::kMountPack, std::bind_front(mount, mounts, node.packs));
  routes.add(pb::PackService::kUnmountPack, std::bind_front(unmount, mounts));
  routes.add(pb::PackService::kListMounts, std::bind_front(list, mounts, node.packs));
}

}  // namespace kelbrant::service
