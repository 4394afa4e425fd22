// Turns the cluster's configuration of models into what this node uses: profiles, and which of them
// serves which role. Bad configuration never stops it. What cannot be used is left out, logged and
// listed with its reason.

#pragma once

#include <memory>
#include <vector>

#include "inference/remote/live_settings.h"
#include "inference/role_registry.h"
#include "service/models/embedder_liveness.h"
#include "service/models/subscription_custody.h"
#include "service/models/weights_fetcher.h"

namespace kelbrant::service {

struct HydrationSources {
  const authz::MetaKeyringSealer* sealer = nullptr;
  SubscriptionCustody& subscriptions;
  const WeightsFetcher& weights;
};

struct Hydration {
  inference::RoleRegistry registry;
  EmbedderLiveness embedder;
  std::vector<inference::StructuredOverride> structured_modes;

  std::vector<LocalModel> missing_weights;  // to be fetched; their roles have no model until then
  bool is_worth_a_retry = false;            // something may work later with the same configuration
};

// Asks no other server.
Hydration hydrate_registry(const pb::LlmConfig& config, const HydrationSources& sources);

}  // namespace kelbrant::service
