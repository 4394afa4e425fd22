// Offers what the methods for packs share. Without a cluster they refuse all that needs its
// catalog.

#include "node/bring_up.h"
#include "service/packs/pack_service.h"

namespace kelbrant::node {
namespace {

StartResult<> offer(Node& node) {
  node.handles.add(std::make_shared<const service::PackService>(
      service::PackServiceConfig::for_data_dir(node.config.data_dir),
      node.handles.find<const service::PackCatalogFreshness>()));
  return {};
}

}  // namespace

StepFile pack_service_step() { return {Step::kPackService, Runs::kEverywhere, offer}; }

}  // namespace kelbrant::node
