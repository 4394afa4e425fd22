// Brings what the leader of each shard has learned to all its replicas: a thread for what elements
// have to do with each other, and one for the weights of searches.

#include <chrono>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "base/log.h"
#include "base/threads/periodic_thread.h"
#include "dream/learning/consolidation.h"
#include "node/bring_up.h"
#include "raft/net/shard_host.h"
#include "settings/startup.h"

namespace kelbrant::node {
namespace {

using dream::DreamConsolidation;
using Outcome = exec::EngineResult<uint64_t>;

constexpr std::chrono::seconds kPeriod(30);

// Looking at a pair of nodes reads both and their edges, and a large memory has millions of pairs.
constexpr std::chrono::milliseconds kMostForPairs(500);

// The first ticks of each thread say that it works; after that, only what it does is said.
class Ticks {
 public:
  Ticks(uint32_t shard, std::string_view thread) : shard_(shard), thread_(thread) {}

  uint64_t begin() {
    start_ = std::chrono::steady_clock::now();
    return ++count_;
  }
  bool is_early() const { return count_ < 4; }

  void report_shipped(uint64_t effects) const {
    const double seconds = elapsed();
    if (effects == 0 && !is_early() && seconds < 5) return;
    log_line(
        "kelbrant: dream consolidation {} (shard {}): shipped {} effect(s) in {:.1f}s (tick {})",
        thread_, shard_, effects, seconds, count_);
  }

  void report_failure(std::string_view pass, const Outcome& outcome) const {
    if (outcome) return;
    log_line(
        "kelbrant: dream consolidation (shard {}): the {} pass FAILED after {:.1f}s: {} — it "
        "materialized nothing and retries next tick",
        shard_, pass, elapsed(), outcome.error().message());
  }

 private:
  double elapsed() const {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
  }

  const uint32_t shard_;
  const std::string_view thread_;
  uint64_t count_ = 0;
  std::chrono::steady_clock::time_point start_;
};

// Each thread has a consolidation of its own.
struct Learned {
  Learned(const Node& node, const std::shared_ptr<exec::Engine>& engine)
      : host(node.handles.require<raft::ShardHost>()),
        shard(engine->shard()),
        consolidation(*engine, node.handles.require<dream::SearchLearning>()) {}

  bool is_leader() const { return host->is_leader(shard); }

  std::shared_ptr<raft::ShardHost> host;
  uint32_t shard;
  DreamConsolidation consolidation;
};

void start_fusion(Node& node, const std::shared_ptr<exec::Engine>& engine) {
  node.keep<PeriodicThread>(
      "kelbrant-dream-fusion",
      [learned = std::make_unique<Learned>(node, engine),
       ticks = Ticks(engine->shard(), "fusion")] mutable {
        const uint64_t tick = ticks.begin();
        const uint64_t groups = learned->consolidation.fusion_groups();
        if (groups > 0 || ticks.is_early()) {
          log_line(
              "kelbrant: dream consolidation fusion (shard {}): tick {} starting, {} group(s) "
              "carrying logits",
              learned->shard, tick, groups);
        }
        const Outcome shipped =
            learned->is_leader() ? learned->consolidation.materialize_fusion() : 0;
        if (shipped) ticks.report_shipped(*shipped);
        ticks.report_failure("fusion", shipped);
        return kPeriod;
      },
      "spawn dream fusion drainer thread");
}

void start_bulk(Node& node, const std::shared_ptr<exec::Engine>& engine) {
  node.keep<PeriodicThread>(
      "kelbrant-dream-consolidation",
      [learned = std::make_unique<Learned>(node, engine),
       ticks = Ticks(engine->shard(), "bulk")] mutable {
        ticks.begin();
        Outcome pas = 0;
        Outcome hebbian = 0;
        if (learned->is_leader()) {
          pas = learned->consolidation.materialize_pas();
          hebbian = learned->consolidation.materialize_hebbian(kMostForPairs);
        }
        ticks.report_shipped(pas.value_or(0) + hebbian.value_or(0));
        ticks.report_failure("pas", pas);
        ticks.report_failure("hebbian", hebbian);
        return kPeriod;
      },
      "spawn dream consolidation drainer thread");
}

StartResult<> start_dream_consolidation(Node& node) {
  if (settings::startup_switch("dream.consolidation_disable")) {
    log_line("kelbrant: dream consolidation tick DISABLED (KELBRANT_DREAM_CONSOLIDATION_DISABLE)");
    return {};
  }
  for (const auto& engine : node.shards) {
    start_fusion(node, engine);
    if (settings::startup_switch("dream.bulk_disable")) {
      log_line(
          "kelbrant: dream consolidation BULK passes disabled (KELBRANT_DREAM_BULK_DISABLE) — PAS "
          "and Hebbian will not materialize; the fusion materializer keeps running");
      continue;
    }
    start_bulk(node, engine);
  }
  return {};
}

}  // namespace

StepFile dream_consolidation_step() {
  return {Step::kDreamConsolidation, Runs::kInClusters, start_dream_consolidation};
}

}  // namespace kelbrant::node
