// What the configuration of models costs a node: while nothing changes, and until a change is in
// use.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>
#include <thread>

#include <fmt/core.h>

#include "duel.h"
#include "meta/testing/test_meta_group.h"
#include "service/models/hydrator.h"

namespace kelbrant::service {
namespace {

using std::chrono::steady_clock;

constexpr int kProviders = 10;

// Each provider serves one role, and offers so many models.
struct Configured {
  explicit Configured(int models) {
    group.state.apply(pb::MetaCommand::rotate_node_key({.key_id = 1, .key = Bytes(32, 'k')}));
    for (int i = 0; i < kProviders; ++i) {
      pb::Provider provider{.id = fmt::format("provider-{}", i),
                            .kind = pb::ProviderKind::kOpenaiCompat,
                            .base_url = "http://localhost:9"};
      for (int model = 0; model < models; ++model) {
        provider.catalog.push_back({.id = fmt::format("vendor/model-{}", model), .allowed = true});
      }
      assign(fmt::format("reviewer:{}", i), provider.id);
      group.state.apply(
          pb::MetaCommand::upsert_provider({.provider = std::move(provider),
                                            .sealed_api_key = *config->sealer()->seal_secret("key"),
                                            .key_action = pb::KeyAction::kSet}));
    }
  }

  void assign(std::string role, std::string provider_id) {
    group.state.apply(pb::MetaCommand::assign_role({.role = std::move(role),
                                                    .provider_id = std::move(provider_id),
                                                    .model_id = "vendor/model-0"}));
  }

  meta::TestMetaGroup group;
  const std::shared_ptr<const ModelConfig> config =
      std::make_shared<const ModelConfig>(group.handle());
};

std::chrono::duration<double> slowest_change(Configured& cluster) {
  const auto registry = std::make_shared<inference::SharedRoleRegistry>();
  const Hydrator hydrator(cluster.config, std::make_shared<SubscriptionCustody>(cluster.config),
                          nullptr, registry, std::make_shared<LivenessCell>());
  std::chrono::duration<double> slowest{};
  for (int i = 0; i < 5; ++i) {
    const auto start = steady_clock::now();
    cluster.assign("extractor", fmt::format("provider-{}", i));
    while (registry->version() != cluster.config->latest()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    slowest = std::max<std::chrono::duration<double>>(slowest, steady_clock::now() - start);
  }
  return slowest;
}

void hydrate() {
  Configured small(5);
  Configured large(500);
  for (Configured* cluster : {&small, &large}) {
    std::printf("hydrate: with %zu models a provider, a change is in use within %.2f s\n",
                must(cluster->config->read()).providers[0].catalog.size(),
                slowest_change(*cluster).count());
  }
  const bench::Duel polls = bench::duel(
      1000, [&] { return large.config->latest(); }, [&] { return small.config->latest(); });
  std::printf(
      "hydrate: an idle poll takes %.2f us with 500 models a provider, %.2f times that with 5\n",
      polls.ours / 1000, polls.ours / polls.theirs);
}

}  // namespace
}  // namespace kelbrant::service

int main() { kelbrant::service::hydrate(); }
