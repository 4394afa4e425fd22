// A node of a cluster whose language models can be configured, with one key in its ring.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "inference/remote/testing/model_server.h"
#include "meta/testing/test_meta_group.h"
#include "service/models/hydrator.h"
#include "service/query/role_search_inference.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {

using pb::LlmConfigService;

class ModelNode {
 public:
  ModelNode() {
    meta.state.apply(pb::MetaCommand::rotate_node_key({.key_id = 1, .key = Bytes(32, 'k')}));
    hydrator_.emplace(config, subscriptions, nullptr, registry, liveness);
    node_.emplace(dir_.path(),
                  Collaborators{.inference = std::make_shared<RoleSearchInference>(registry),
                                .model_config = config,
                                .roles = registry,
                                .subscriptions = subscriptions,
                                .embedder_liveness = liveness});
  }

  template <typename Method, typename Request>
  auto call(Method method, const Request& request) const {
    return node_->call(method, request);
  }

  pb::LlmConfig read() const { return must(config->read()); }

  // Adds an OpenAI-compatible provider "p" with the models of the stand-in, all allowed.
  void add_provider(const std::string& base_url) const {
    must(call(
        LlmConfigService::kUpsertProvider,
        pb::UpsertProviderRequest{
            .provider =
                pb::Provider{
                    .id = "p",
                    .kind = pb::ProviderKind::kOpenaiCompat,
                    .base_url = base_url,
                    .catalog = {{.id = "stand-in-chat", .allowed = true},
                                {.id = "stand-in-embed", .allowed = true, .embeddings = true}}},
            .api_key = "secret-1"}));
  }

  meta::TestMetaGroup meta;
  const std::shared_ptr<const ModelConfig> config =
      std::make_shared<const ModelConfig>(meta.handle());
  const std::shared_ptr<SubscriptionCustody> subscriptions =
      std::make_shared<SubscriptionCustody>(config);
  const std::shared_ptr<inference::SharedRoleRegistry> registry =
      std::make_shared<inference::SharedRoleRegistry>();
  const std::shared_ptr<LivenessCell> liveness = std::make_shared<LivenessCell>();

 private:
  TempDir dir_;
  std::optional<Hydrator> hydrator_;
  std::optional<TestNode> node_;
};

}  // namespace kelbrant::service
