// Offers what the methods for packs share. Without a cluster they refuse all that needs its
// catalog.

#include "node/bring_up.h"
#include "service/packs/pack_service.h"

namespace kelbrant::node {
namespace {

StartResult<> offer(Node& node) {
  const auto staging =
      std::make_shared<const pack::StagingStore>(node.config.data_dir + "/packs/staging");
  node.handles.add(staging).add(std::make_shared<const service::PackService>(
      staging, node.handles.find<const service::PackCatalogFreshness>()));
  return {};
}

}  // namespace

StepFile pack_service_step() { return {Step::kPackService, Runs::kEverywhere, offer}; }

}  // namespace kelbrant::node
