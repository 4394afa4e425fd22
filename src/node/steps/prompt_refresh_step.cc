// Brings prompts into use that were edited through other nodes.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "node/bring_up.h"
#include "service/configuration/cluster_prompts.h"

namespace kelbrant::node {
namespace {

StartResult<> start_prompt_refresh(Node& node) {
  const auto prompts = node.handles.require<service::ClusterPrompts>();
  node.keep<PeriodicThread>(
      "kelbrant-dod-prompts-refresh",
      [prompts] {
        (void)prompts->refresh();  // a failure leaves the prompts as they are until the next time
        return std::chrono::seconds(5);
      },
      "spawn dod prompts refresher thread");
  return {};
}

}  // namespace

StepFile prompt_refresh_step() {
  return {Step::kPromptRefresh, Runs::kInClusters, start_prompt_refresh};
}

}  // namespace kelbrant::node
