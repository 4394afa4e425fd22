// Brings each change of the cluster's configuration of models into use on this node, within about a
// second.

#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "base/threads/periodic_thread.h"
#include "service/models/hydration.h"
#include "service/models/model_config.h"

namespace kelbrant::service {

class Hydrator {
 public:
  // What is configured already is in use when this returns. `weights` is null where no local models
  // can run.
  Hydrator(std::shared_ptr<const ModelConfig> config,
           std::shared_ptr<SubscriptionCustody> subscriptions,
           std::shared_ptr<inference::ModelWeights> weights,
           std::shared_ptr<inference::SharedRoleRegistry> registry,
           std::shared_ptr<LivenessCell> liveness);

 private:
  void keep_up();

  const std::shared_ptr<const ModelConfig> config_;
  const std::shared_ptr<SubscriptionCustody> subscriptions_;
  const std::shared_ptr<inference::SharedRoleRegistry> registry_;
  const std::shared_ptr<LivenessCell> liveness_;
  WeightsFetcher weights_;

  uint64_t applied_ = 0;                  // the version in use; 0 before there is a configuration
  inference::RoleAssignments projected_;  // from that version
  uint64_t downloads_ = 0;
  std::optional<std::chrono::steady_clock::time_point> retry_at_;

  std::optional<PeriodicThread> thread_;  // from its start, the only one to touch the above
};

}  // namespace kelbrant::service
