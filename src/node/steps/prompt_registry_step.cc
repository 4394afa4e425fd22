// The prompts of this node, with the edits that its cluster has agreed on.

#include "base/log.h"
#include "node/bring_up.h"
#include "service/configuration/cluster_prompts.h"

namespace kelbrant::node {
namespace {

StartResult<> offer_prompt_registry(Node& node) {
  const auto registry = std::make_shared<inference::PromptRegistry>();
  const auto prompts =
      std::make_shared<service::ClusterPrompts>(registry, node.handles.find<meta::MetaGroup>());
  if (const auto row = prompts->refresh(); !row) {
    log_line("kelbrant serve: using unedited prompts: {}", row.error().text);
  }
  node.handles.add(registry).add(prompts);
  return {};
}

}  // namespace

StepFile prompt_registry_step() {
  return {Step::kPromptRegistry, Runs::kEverywhere, offer_prompt_registry};
}

}  // namespace kelbrant::node
