// Lets groups mount packs, and their searches find them.

#include "node/bring_up.h"
#include "pack/mount/mount_manager.h"
#include "service/packs/mounted_packs.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_pack_mounts(Node& node) {
  const auto meta = node.handles.require<meta::MetaGroup>();
  const auto mounts = std::make_shared<const pack::ReadyMounts>(meta->store);
  node.handles.add(mounts);
  node.handles.add(std::make_shared<const pack::PackMountManager>(meta));
  if (auto freshness = node.handles.find<const service::PackCatalogFreshness>()) {
    node.handles.add(std::make_shared<const service::MountedPacks>(mounts, std::move(freshness)));
  }
  return {};
}

}  // namespace

StepFile pack_mounts_step() { return {Step::kPackService, Runs::kInClusters, offer_pack_mounts}; }

}  // namespace kelbrant::node
