#include "node/bare_node.h"

#include <fmt/core.h>

#include "base/log.h"
#include "cluster/coordinator.h"

namespace kelbrant::node {

Result<> open_bare_node(Node& node) {
  const NodeConfig& config = node.config;
  auto engine = exec::Engine::open(config.data_dir);
  if (!engine) {
    return fail(Error(Error::kInternal, fmt::format("failed to open store at {}: {}",
                                                    config.data_dir, engine.error().message())));
  }
  node.shards = {*engine};
  node.handles.coordinator = std::make_shared<cluster::Coordinator>(*engine);
  node.tls = TRY(config.cluster.node_tls(config.data_dir));
  if (config.cluster.custodian_pubkey) {
    log_line(
        "kelbrant serve: warning: --minimal has no access gate; --custodian-pubkey is ignored");
  }
  progress_line("kelbrant serve: listening on {} (single shard)", config.listen);
  return {};
}

}  // namespace kelbrant::node
