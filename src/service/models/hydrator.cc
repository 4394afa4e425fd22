#include "service/models/hydrator.h"

#include <utility>

namespace kelbrant::service {
namespace {

using std::chrono::steady_clock;

constexpr std::chrono::seconds kInterval{1};
constexpr std::chrono::seconds kRetryPause{15};

}  // namespace

Hydrator::Hydrator(std::shared_ptr<const ModelConfig> config,
                   std::shared_ptr<SubscriptionCustody> subscriptions,
                   std::shared_ptr<inference::ModelWeights> weights,
                   std::shared_ptr<inference::SharedRoleRegistry> registry,
                   std::shared_ptr<LivenessCell> liveness)
    : config_(std::move(config)),
      subscriptions_(std::move(subscriptions)),
      registry_(std::move(registry)),
      liveness_(std::move(liveness)),
      weights_(std::move(weights)) {
  keep_up();
  thread_.emplace(
      "kelbrant-dod-llm-hydrator",
      [this] {
        keep_up();
        return kInterval;
      },
      "spawn dod llm hydrator thread");
}

void Hydrator::keep_up() {
  subscriptions_->save_unsaved();
  const uint64_t downloads = weights_.ended();
  const bool retries = retry_at_ && steady_clock::now() >= *retry_at_;
  if (config_->latest() == applied_ && downloads == downloads_ && !retries) return;
  const auto config = config_->read();
  if (!config || config->version == 0) return;
  if (retries) weights_.forget_failures();

  Hydration made = hydrate_registry(*config, {config_->sealer(), *subscriptions_, weights_});
  inference::replace_model_structured_overrides(made.structured_modes);
  // The registry last: by its version, people see that all of this is in use.
  liveness_->set(std::move(made.embedder));
  registry_->change([&](inference::RoleRegistry& registry) {
    // A retry that changes nothing leaves alone what an operator has given to this node.
    if (config->version == applied_ && made.registry.assignments() == projected_) {
      registry.set_unprojected(made.registry.unprojected());
      return;
    }
    projected_ = made.registry.assignments();
    registry = std::move(made.registry);
  });
  weights_.fetch(std::move(made.missing_weights));
  applied_ = config->version;
  downloads_ = downloads;
  retry_at_.reset();
  if (made.is_worth_a_retry) retry_at_ = steady_clock::now() + kRetryPause;
}

}  // namespace kelbrant::service
