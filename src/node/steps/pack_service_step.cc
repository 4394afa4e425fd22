// Offers what the methods for packs share, and in a cluster what installs packs. Without a cluster
// the methods refuse all that needs its catalog.

#include "base/log.h"
#include "node/bring_up.h"
#include "pack/install/installer.h"
#include "service/packs/pack_service.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_pack_service(Node& node) {
  const auto staging =
      std::make_shared<const pack::StagingStore>(node.config.data_dir + "/packs/staging");
  if (const auto cleared = staging->remove_leftovers(); !cleared) {
    log_line("kelbrant: {} cannot be cleared: {}", staging->dir(), cleared.error().message());
  }
  const auto service = std::make_shared<const service::PackService>(
      staging, node.handles.find<const service::PackCatalogFreshness>());
  node.handles.add(staging).add(service);

  if (const auto group = node.handles.find<meta::MetaGroup>()) {
    node.handles.add(std::make_shared<pack::PackInstaller>(
        node.handles.require<cluster::Coordinator>(), pack::PackCatalog(group), staging,
        pack::PackInstaller::Options{.limits = service->config().limits}));
  }
  return {};
}

}  // namespace

StepFile pack_service_step() { return {Step::kPackService, Runs::kEverywhere, offer_pack_service}; }

}  // namespace kelbrant::node
