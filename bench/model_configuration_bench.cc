// The costs of the model configuration on a node: while nothing changes, until a change is in use,
// and when a new embedder replaces all vectors.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "cluster/testing/test_cluster.h"
#include "duel.h"
#include "inference/model/testing/replay_inference.h"
#include "meta/testing/test_meta_group.h"
#include "service/models/hydrator.h"
#include "service/reembed/reembedder.h"

namespace {

// The bytes that a thread has allocated and that no thread has freed yet.
struct alignas(16) Held {
  std::atomic<int64_t> bytes = 0;
};
thread_local Held* const held_here = static_cast<Held*>(std::calloc(1, sizeof(Held)));

struct alignas(16) Header {
  Held* holder;
  size_t size;
};

}  // namespace

[[gnu::noinline]] void* operator new(size_t size) {
  auto* const header = static_cast<Header*>(std::malloc(sizeof(Header) + size));
  if (header == nullptr) throw std::bad_alloc();
  *header = {held_here, size};
  header->holder->bytes += static_cast<int64_t>(size);
  return header + 1;
}
[[gnu::noinline]] void operator delete(void* taken) noexcept {
  if (taken == nullptr) return;
  Header* const header = static_cast<Header*>(taken) - 1;
  header->holder->bytes -= static_cast<int64_t>(header->size);
  std::free(header);
}
void operator delete(void* taken, size_t) noexcept { operator delete(taken); }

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

// Answers at once, and notes how much memory its caller holds by then.
class InstantModel final : public inference::ReplayInference {
 public:
  explicit InstantModel(uint32_t dimension) : vector_(dimension, 0.5F) {}

  inference::Result<std::vector<inference::Embedding>> embed(
      const std::vector<std::string>& texts, const inference::CallOptions&) override {
    most_held_ = std::max<int64_t>(most_held_, held_here->bytes);
    return std::vector(texts.size(), vector_);
  }
  int64_t most_held() const { return most_held_; }

 private:
  const inference::Embedding vector_;
  int64_t most_held_ = 0;
};

storage::Uuid16 numbered(uint64_t number) {
  storage::Uuid16 uuid;
  store_be(uuid.bytes.data(), number);
  return uuid;
}

// Every second element has no text and so keeps its vector. Vectors of the same length are all
// equal, and so one node in the graph of the index, which costs little to maintain.
void fill(exec::Engine& engine, uint64_t vectors, uint32_t dimension) {
  constexpr uint64_t kAtOnce = 500;
  const Bytes tag = storage::AclTag::group_for("g").to_bytes();
  for (uint64_t from = 0; from < vectors; from += kAtOnce) {
    pb::EffectsBatch batch{.shard_id = engine.shard()};
    for (uint64_t i = from; i < std::min(from + kAtOnce, vectors); ++i) {
      const Bytes kept = numbered(2 * i).to_bytes();
      batch.effects.push_back(
          pb::Effect::put_node({.uuid = kept, .group_id = "g", .acl_tag = tag}));
      batch.effects.push_back(pb::Effect::set_vector({.uuid = kept, .values = {1}}));
      const Bytes named = numbered(2 * i + 1).to_bytes();
      batch.effects.push_back(pb::Effect::put_node(
          {.uuid = named, .name = fmt::format("Person {}", i), .group_id = "g", .acl_tag = tag}));
      batch.effects.push_back(
          pb::Effect::set_vector({.uuid = named, .values = std::vector(dimension, 0.25F)}));
    }
    must(engine.commit(exec::CommitMode::kBackground, batch));
  }
}

double seconds_a_vector(uint64_t vectors) {
  constexpr uint32_t kOld = 256, kNew = 384;
  const cluster::TestCluster cluster(1, 1);
  fill(*cluster.engine(cluster.leader(1), 1), vectors, kOld);
  meta::TestMetaGroup group;
  group.state.apply(pb::MetaCommand::set_embedder(
      {.embedder = pb::EmbedderConfig{.dim = kNew}, .reembed = true}));
  const auto config = std::make_shared<const ModelConfig>(group.handle());
  const auto roles = std::make_shared<inference::SharedRoleRegistry>();
  roles->change([&](inference::RoleRegistry& registry) { registry.set_version(1); });
  const auto model = std::make_shared<InstantModel>(kNew);

  const auto start = steady_clock::now();
  const Reembedder worker({cluster[0].coordinator, cluster[0].host, config, roles, model});
  while (must(config->read()).reembed_in_progress) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  const std::chrono::duration<double> time = steady_clock::now() - start;
  std::printf("reembed: %lu vectors at %.0f a second; the worker holds up to %.1f MiB\n", vectors,
              static_cast<double>(vectors) / time.count(),
              static_cast<double>(model->most_held()) / (1 << 20));
  return time.count() / static_cast<double>(vectors);
}

void reembed() {
  const double few = seconds_a_vector(10'000);
  const double many = seconds_a_vector(100'000);
  std::printf("reembed: a vector among 100,000 costs %.2f times one among 10,000\n", many / few);
}

}  // namespace
}  // namespace kelbrant::service

int main() {
  kelbrant::service::hydrate();
  kelbrant::service::reembed();
}
