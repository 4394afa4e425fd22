// Which models a provider offers, asked of the provider itself.

#pragma once

#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "inference/model/profile.h"

namespace kelbrant::inference {

struct CatalogEntry {
  std::string id;
  bool embeddings = false;  // judged by the id
};

// In the provider's order. Takes the profile's kind, base URL, key and headers. The error is a text
// for the operator.
kelbrant::Result<std::vector<CatalogEntry>, std::string> fetch_model_catalog(
    const InferenceProfile& profile, std::stop_token stop = {});

// What the account of a subscription may use, the backend's first choice first.
Result<std::vector<std::string>> fetch_subscription_models(std::string_view base_url,
                                                           const SubscriptionToken& token,
                                                           std::stop_token stop = {});

}  // namespace kelbrant::inference
