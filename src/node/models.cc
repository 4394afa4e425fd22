#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "base/threads/periodic_thread.h"
#include "inference/debug_logged_backend.h"
#include "inference/local/model_cache.h"
#include "inference/local/processor.h"
#include "inference/remote/live_settings.h"
#include "node/parts.h"
#include "raft/net/shard_host.h"
#include "service/models/hydrator.h"
#include "service/models/model_config.h"
#include "service/models/subscription_custody.h"
#include "service/query/role_search_inference.h"
#include "service/reembed/reembedder.h"
#include "settings/resolver.h"
#include "storage/budget.h"

namespace kelbrant::node {

using namespace std::chrono_literals;

void offer_models(Node& node) {
  service::Collaborators& handles = node.handles;
  inference::Processor::set_global_threads(storage::CpuBudget::global().cores());
  handles.model_weights = std::make_shared<inference::ModelCache>(node.config.data_dir + "/models");
  handles.model_config = std::make_shared<const service::ModelConfig>(handles.meta);
  if (handles.meta) {
    handles.subscriptions = std::make_shared<service::SubscriptionCustody>(handles.model_config);
  }
  handles.inference = std::make_shared<service::RoleSearchInference>(
      handles.roles, handles.debug_sink, handles.model_config);
}

void watch_model_settings(Node& node) {
  node.keep<PeriodicThread>("kelbrant-model-settings", [settings = node.handles.settings] {
    inference::set_live_timeout_secs(settings->get_u64("llm.request_timeout_secs"));
    const std::string mode = settings->get_text("llm.structured_mode");
    inference::set_live_structured_mode(mode == "json_schema" ? 0 : mode == "json_object" ? 1 : 2);
    return 1s;
  });
}

void follow_model_configuration(Node& node) {
  const auto liveness = std::make_shared<service::LivenessCell>();
  node.handles.embedder_liveness = liveness;
  node.keep<service::Hydrator>(node.handles.model_config, node.handles.subscriptions,
                               node.handles.model_weights, node.handles.roles, liveness);
}

void warm_up_embedder(Node& node) {
  node.keep<PeriodicThread>("kelbrant-warm-up",
                            [inference = node.handles.inference,
                             attempts = 0]() mutable -> std::optional<std::chrono::nanoseconds> {
                              constexpr int kAttempts = 60;
                              if (inference->can_embed() && inference->embed("warm-up"))
                                return std::nullopt;
                              if (++attempts == kAttempts) return std::nullopt;
                              return 2s;
                            });
}

void start_reembedding(Node& node) {
  const auto& roles = node.handles.roles;
  node.keep<service::Reembedder>(service::ReembedSources{
      .coordinator = node.handles.coordinator,
      .leadership = node.handles.host,
      .config = node.handles.model_config,
      .roles = roles,
      .embedder = inference::DebugLoggedBackend::wrap(inference::build_live_role_backend(roles),
                                                      node.handles.debug_sink)});
}

}  // namespace kelbrant::node
