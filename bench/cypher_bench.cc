// cypher_bench DIR [WORKLOAD...]
//
// The speed of Cypher on the engine of one shard, in directories that it creates under DIR. The
// shard has 200,000 entities in 1,000 groups with two relationships each. A line gives the rates,
// their ratio, and the limit that must hold (`must`) or is wanted (`aim`).

#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "exec/engine.h"
#include "exec/outcome.h"
#include "exec/plan_cache.h"
#include "graph/builtins/names.h"
#include "graph/records.h"
#include "storage/scan.h"
#include "storage/uuid.h"
#include "store/workload.h"
#include "wire/codec.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using exec::Engine;
using exec::ExecOutcome;
using exec::Params;
using storage::AclTag;
using storage::Uuid16;
using storage::Value;

constexpr uint64_t kNodes = 200'000;

Value text(const Uuid16& uuid) { return Value(storage::uuid_text(uuid)); }

// An engine whose shard has `nodes` entities.
class Graph {
 public:
  Graph(const std::string& dir, uint64_t nodes) : engine_(must(Engine::open(dir))) {
    Random random(1);
    for (uint64_t i = 0; i < nodes; ++i) uuids_.push_back(random_uuid(random));
    fill(nodes, [&](uint64_t i) {
      return pb::Effect::put_node({.uuid = uuids_[i].to_bytes(),
                                   .labels = {graph::labels::kEntity},
                                   .name = fmt::format("Entity number {}", i),
                                   .group_id = group(i),
                                   .acl_tag = AclTag::group_for(group(i)).to_bytes(),
                                   .created_at_us = 1'700'000'000'000'000,
                                   .summary = fmt::format("Of entity {} little else is known", i)});
    });
    fill(2 * nodes, [&](uint64_t i) {
      return pb::Effect::put_edge({.edge_uuid = random_uuid(random).to_bytes(),
                                   .etype = graph::etypes::kRelatesTo,
                                   .src = uuids_[i / 2].to_bytes(),
                                   .dst = uuids_[random.below(nodes)].to_bytes(),
                                   .name = "knows",
                                   .group_id = group(i / 2),
                                   .acl_tag = AclTag::group_for(group(i / 2)).to_bytes()});
    });
  }

  Engine& engine() const { return *engine_; }
  const std::vector<Uuid16>& uuids() const { return uuids_; }

  uint64_t rows(std::string_view script, const Params& params = {}) const {
    return must(engine_->execute(*must(plans_.plan(script)), params)).rows.size();
  }

 private:
  static std::string group(uint64_t node) { return fmt::format("group {}", node % 1000); }

  void fill(uint64_t effects, FunctionRef<pb::Effect(uint64_t i)> effect) const {
    for (uint64_t i = 0; i < effects;) {
      pb::EffectsBatch batch;
      for (; i < effects && batch.effects.size() < 1000; ++i) batch.effects.push_back(effect(i));
      must(engine_->commit(exec::CommitMode::kBackground, batch));
    }
  }

  const std::shared_ptr<Engine> engine_;
  mutable exec::PlanCache plans_;
  std::vector<Uuid16> uuids_;
};

std::string_view missed(bool is_missed) { return is_missed ? "  MISSED" : ""; }

// The lookups a second of eight threads.
double seek_rate(const Graph& graph) {
  constexpr int kThreads = 8;
  constexpr uint64_t kSeeks = 50'000;
  return per_second(kThreads * kSeeks, [&] {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&, thread] {
        Random random(thread);
        for (uint64_t i = 0; i < kSeeks; ++i) {
          const Uuid16& uuid = graph.uuids()[random.below(graph.uuids().size())];
          INVARIANT(graph.rows("MATCH (n {uuid: $u}) RETURN n.name", {{"u", text(uuid)}}) == 1,
                    "every node is found");
        }
      });
    }
  });
}

void seek(const std::string& dir) {
  const Graph small(dir + "/small", 2000);
  const Graph large(dir + "/large", kNodes);
  const auto [at_small, at_large] =
      best_of(3, [&] { return seek_rate(small); }, [&] { return seek_rate(large); });
  fmt::print("{:.0f}/s among {}, {:.0f}/s among 2,000: {:.2f} times the cost (must 5){}\n",
             at_large, kNodes, at_small, at_small / at_large, missed(at_small > 5 * at_large));
}

void filter(const std::string& dir) {
  const Graph graph(dir, kNodes);
  const storage::Store& store = graph.engine().store();
  const auto query = [&] {
    return per_second(
        kNodes, [&] { graph.rows("MATCH (n:Entity) WHERE n.summary CONTAINS 'x' RETURN n.name"); });
  };
  const auto loop = [&] {
    return per_second(kNodes, [&] {
      rivize::Txn txn = store.begin();
      const uint32_t shard = graph.engine().shard();
      uint64_t found = 0;
      must(storage::scan(
          storage::key_iterator(txn, store[storage::Cf::kXLabel],
                                storage::keys::label_prefix(shard, graph::labels::kEntity)),
          [&](ByteView key, ByteView) {
            const Uuid16 node = Uuid16::load(key.end() - Uuid16::kSize);
            const auto record = must(graph::get_node({txn, store, shard}, node));
            found += record->summary.find('x') != std::string::npos;
          }));
      INVARIANT(found == 0, "no summary has an x");
    });
  };
  const auto [queried, looped] = best_of(3, query, loop);
  fmt::print("{:.0f} nodes/s; a plain loop {:.0f}/s: {:.2f} of it (aim 0.5)\n", queried, looped,
             queried / looped);
}

void group(const std::string& dir) {
  const Graph graph(dir, kNodes);
  const auto rate = [&](std::string_view script) {
    return [&graph, script] { return per_second(kNodes, [&] { graph.rows(script); }); };
  };
  const auto [many, few] = best_of(3, rate("MATCH (n:Entity) RETURN n.uuid, count(*)"),
                                   rate("MATCH (n:Entity) RETURN n.group_id, count(*)"));
  fmt::print(
      "{:.0f} nodes/s into {} groups, {:.0f}/s into 1,000: {:.2f} times the cost (must 10, "
      "aim 3){}\n",
      many, kNodes, few, few / many, missed(few > 10 * many));
}

// Creates `count` linked pairs in one statement, and deletes them in another; the pairs a second.
std::pair<double, double> pair_rates(Engine& engine, uint64_t count) {
  Random random(count);
  Value::List pairs;
  for (uint64_t i = 0; i < count; ++i) {
    pairs.emplace_back(Value::List{text(random_uuid(random)), text(random_uuid(random)),
                                   text(random_uuid(random))});
  }
  const Params params{{"pairs", Value(std::move(pairs))}};
  const double created = per_second(count, [&] {
    must(
        engine.execute("UNWIND $pairs AS p "
                       "CREATE (:Entity {uuid: p[0]})-[:R {uuid: p[1]}]->(:Entity {uuid: p[2]})",
                       params));
  });
  const double deleted =
      per_second(count, [&] { must(engine.execute("MATCH (n:Entity) DETACH DELETE n")); });
  return {created, deleted};
}

void create_and_delete(const std::string& dir) {
  const auto engine = must(Engine::open(dir));
  pair_rates(*engine, 1000);
  std::pair<double, double> small;
  std::pair<double, double> large;
  for (int round = 0; round < 3; ++round) {
    for (const auto& [best, count] : {std::pair(&small, 1000), std::pair(&large, 20'000)}) {
      const auto [created, deleted] = pair_rates(*engine, count);
      *best = {std::max(best->first, created), std::max(best->second, deleted)};
    }
  }
  const auto print = [](std::string_view what, double at_1k, double at_20k) {
    fmt::print(
        "{} {:.0f} pairs/s at 1,000 and {:.0f}/s at 20,000: {:.2f} times the cost (must 5, "
        "aim 1.5){}",
        what, at_1k, at_20k, at_1k / at_20k, missed(at_1k > 5 * at_20k));
  };
  print("creates", small.first, large.first);
  print("\n            deletes", small.second, large.second);
  fmt::print("\n");
}

void commit(const std::string& dir) {
  constexpr uint64_t kCommits = 3000;
  const auto engine = must(Engine::open(dir));
  const auto create = must(exec::make_plan("CREATE (n:Entity {uuid: $u})"));
  Random random(1);
  const auto scripts = [&] {
    return per_second(kCommits, [&] {
      for (uint64_t i = 0; i < kCommits; ++i) {
        must(engine->execute(*create, {{"u", text(random_uuid(random))}}));
      }
    });
  };
  // The upper bound that the log sets: batches that contain only a request id.
  const auto proposals = [&] {
    return per_second(kCommits, [&] {
      for (uint64_t i = 0; i < kCommits; ++i) {
        must(engine->commit(exec::CommitMode::kBackground,
                            {.request_id = random_uuid(random).to_bytes()}));
      }
    });
  };
  const auto [scripted, proposed] = best_of(3, scripts, proposals);
  fmt::print("{:.0f} scripts/s; empty batches {:.0f}/s: {:.2f} of it (aim 0.7)\n", scripted,
             proposed, scripted / proposed);
}

const Workloads kWorkloads = {{"seek-8", seek},
                              {"filter", filter},
                              {"group", group},
                              {"create-20k", create_and_delete},
                              {"commit-1", commit}};

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("cypher_bench", kWorkloads, argc, argv);
}
