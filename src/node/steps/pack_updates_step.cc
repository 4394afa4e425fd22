// Lets groups move to another version of a pack, and copy what is in one.

#include <functional>

#include "node/bring_up.h"
#include "pack/fork/forker.h"
#include "pack/installed/artifact_reader.h"
#include "service/packs/pack_updates.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_pack_updates(Node& node) {
  const auto meta = node.handles.require<meta::MetaGroup>();
  const auto host = node.handles.require<raft::ShardHost>();
  const auto installer = node.handles.require<pack::PackInstaller>();
  node.handles.add(std::make_shared<const pack::PackForker>(
      pack::PackForker::Parts{.coordinator = node.handles.require<cluster::Coordinator>(),
                              .meta = meta,
                              .mounts = node.handles.require<const pack::ReadyMounts>(),
                              .host = host,
                              .limits = installer->limits()}));

  const auto freshness = node.handles.find<const service::PackCatalogFreshness>();
  if (!freshness) return {};
  const auto reader = std::make_shared<const pack::PackArtifactReader>(host, installer);
  node.handles.add(std::make_shared<service::PackUpdates>(
      meta, freshness,
      service::PackReading{
          .recover = std::bind_front(&pack::PackArtifactReader::recover_target, reader),
          .read = std::bind_front(&pack::PackArtifactReader::canonical_pack, reader)}));
  return {};
}

}  // namespace

StepFile pack_updates_step() { return {Step::kPackService, Runs::kInClusters, offer_pack_updates}; }

}  // namespace kelbrant::node
