// Lets people change how long models may take, and how they are held to a schema, while the node
// runs.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "inference/remote/live_settings.h"
#include "node/bring_up.h"
#include "settings/resolver.h"

namespace kelbrant::node {
namespace {

void apply(const settings::Resolver& settings) {
  inference::set_live_timeout_secs(settings.get_u64("llm.request_timeout_secs"));
  const std::string mode = settings.get_text("llm.structured_mode");
  inference::set_live_structured_mode(mode == "json_schema" ? 0 : mode == "json_object" ? 1 : 2);
}

StartResult<> watch_model_settings(Node& node) {
  node.keep<PeriodicThread>("kelbrant-model-settings",
                            [settings = node.handles.require<settings::Resolver>()] {
                              apply(*settings);
                              return std::chrono::seconds(1);
                            });
  return {};
}

}  // namespace

StepFile model_settings_step() {
  return {Step::kAppliedModelConfiguration, Runs::kEverywhere, watch_model_settings};
}

}  // namespace kelbrant::node
