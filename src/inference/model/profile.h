// A named model endpoint and how to use it. Profiles come from the cluster's configuration or from
// an operator; backends are built from them.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "inference/model/backend.h"
#include "inference/model/health.h"
#include "inference/model/weights.h"

namespace kelbrant::inference {

enum class BackendKind : uint8_t {
  kOpenAiCompat,
  kOpenRouter,
  kAnthropicApi,
  kChatGptSubscription,
  kWatsonx,
  kReplayInference,
  kTensorLocal,
  kOrtLocal,
  kGrpcInference,
};

struct SubscriptionToken {
  std::string access_token;
  std::string account_id;
};

// Gives out the access token of a subscription, and renews it in time.
class SubscriptionTokenSource {
 public:
  virtual ~SubscriptionTokenSource() = default;
  virtual Result<SubscriptionToken> snapshot(std::stop_token stop) = 0;
};

using ExtraHeaders = std::map<std::string, std::string>;

struct InferenceProfile {
  std::string id;
  BackendKind kind = BackendKind::kOpenAiCompat;
  std::string model;
  pb::ChatParams params;
  pb::Capabilities capabilities;
  std::string base_url;     // empty for the provider's own
  std::string api_key_ref;  // the environment variable that holds the key
  std::string api_key;      // takes precedence over the variable
  pb::RateLimits rate_limits;
  pb::CostModel cost_model;
  ExtraHeaders extra_headers;  // go with every request
  std::string extra_body;      // members of every chat request: a JSON object, or empty
  std::string rerank_url;      // empty: rerank by comparing embeddings
  std::string rerank_model;    // empty: `model`
  std::string watsonx_project_id;
  std::shared_ptr<SubscriptionTokenSource> subscription_auth;
  std::shared_ptr<const LoadedModel> loaded_model;  // kept between the backends that use it
  std::shared_ptr<ModelHealth> health = std::make_shared<ModelHealth>();  // shared by the backends
};

// What a profile of this kind can do unless it says otherwise.
pb::Capabilities default_capabilities(BackendKind kind);

// Checks a profile's extra body, and returns it as compact JSON; empty if it has no members.
// Members that each request sets itself are refused. The error is a text for the operator.
kelbrant::Result<std::string, std::string> read_extra_body(std::string_view text);

// By its name.
bool looks_like_embedding_model(std::string_view model_id);

// For finding out which structured mode a model works with: the schema of a list of entities, and
// how many things an answer to it lists.
const AnswerSchema& probe_schema();
uint64_t count_probe_items(const Json& answer);

}  // namespace kelbrant::inference
