// search_bench DIR [GROUPS]
//
// Searches as clients get them from the running program over loopback gRPC. A shard holds 1,000
// groups, each with 200 episodes and 100 entities with vectors and four facts each; a search names
// one group and asks for ten results. Prints each workload's median time, with one caller, or its
// rate, with 64.
//
// The cost of a search must depend on its own group, not on the size of the store: in a store with
// ten of these groups it may be at most five times cheaper. Otherwise, or if a search by vectors
// alone misses more than one in twenty of the best, the program ends with status 1.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "exec/engine.h"
#include "graph/builtins/names.h"
#include "index/vector/cosine.h"
#include "real_node.h"
#include "samples.h"
#include "storage/pvalue.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/pb/effects.h"
#include "wire/pb/query.h"

namespace kelbrant::bench {
namespace {

using std::chrono::steady_clock;
using storage::numbered_uuid;

constexpr uint64_t kEpisodes = 200;  // of each group
constexpr uint64_t kEntities = 100;
constexpr uint64_t kFacts = 4;  // of each entity
constexpr uint64_t kResults = 10;

std::string group(uint64_t number) { return fmt::format("group-{}", number); }

// Episodes, entities and facts with the same number have different uuids.
storage::Uuid16 episode_uuid(uint64_t number) { return numbered_uuid(uint64_t{1} << 40 | number); }
storage::Uuid16 entity_uuid(uint64_t number) { return numbered_uuid(uint64_t{2} << 40 | number); }
storage::Uuid16 fact_uuid(uint64_t number) { return numbered_uuid(uint64_t{3} << 40 | number); }

std::string name(Random& random) { return word(random) + ' ' + word(random) + ' ' + word(random); }

pb::NodeRecord node(const storage::Uuid16& uuid, uint32_t label, const std::string& group_id) {
  return {.uuid = uuid.to_bytes(),
          .labels = {label},
          .group_id = group_id,
          .acl_tag = storage::AclTag::group_for(group_id).to_bytes(),
          .created_at_us = 1};
}

void add_entity(pb::EffectsBatch& batch, uint64_t number, const std::string& group_id,
                std::string name, Vector vector) {
  pb::NodeRecord entity = node(entity_uuid(number), graph::labels::kEntity, group_id);
  entity.name = std::move(name);
  batch.effects.push_back(pb::Effect::put_node(std::move(entity)));
  batch.effects.push_back(pb::Effect::set_vector(
      {.vkind = 0, .uuid = entity_uuid(number).to_bytes(), .values = std::move(vector)}));
}

// Returns the vectors of the entities.
std::vector<Vector> fill(const std::string& dir, uint64_t groups) {
  const auto engine = must(exec::Engine::open(dir));
  Random random(1);
  VectorSource source;
  std::vector<Vector> vectors;
  for (uint64_t g = 0; g < groups; ++g) {
    const std::string group_id = group(g);
    pb::EffectsBatch batch{.shard_id = engine->shard(), .created_at_us = 1};
    for (uint64_t i = 0; i < kEpisodes; ++i) {
      pb::NodeRecord episode =
          node(episode_uuid(g * kEpisodes + i), graph::labels::kEpisodic, group_id);
      episode.attributes.emplace("content", storage::to_pvalue(storage::Value(document(random))));
      batch.effects.push_back(pb::Effect::put_node(std::move(episode)));
    }
    const uint64_t first = g * kEntities;
    for (uint64_t i = 0; i < kEntities; ++i) {
      add_entity(batch, first + i, group_id, name(random), vectors.emplace_back(source.next()));
    }
    for (uint64_t i = 0; i < kEntities * kFacts; ++i) {
      const uint64_t from = first + i / kFacts;
      const uint64_t to = first + (i / kFacts + 1 + random.below(kEntities - 1)) % kEntities;
      batch.effects.push_back(
          pb::Effect::put_edge({.edge_uuid = fact_uuid(first * kFacts + i).to_bytes(),
                                .etype = graph::etypes::kRelatesTo,
                                .src = entity_uuid(from).to_bytes(),
                                .dst = entity_uuid(to).to_bytes(),
                                .fact = name(random),
                                .group_id = group_id,
                                .acl_tag = storage::AclTag::group_for(group_id).to_bytes(),
                                .t_created_us = 1}));
    }
    must(engine->commit(exec::CommitMode::kBackground, batch));
  }
  return vectors;
}

struct Recipe {
  std::vector<pb::Retriever> retrievers;
  std::optional<pb::Organize> organize = {};
  uint32_t context_depth = 0;
};

const pb::Retriever kEpisodeWords{.kind = pb::RetrieverKind::kBm25, .index = "episode_content"};
const pb::Retriever kEntityWords{.kind = pb::RetrieverKind::kBm25,
                                 .index = "node_name_and_summary"};
const pb::Retriever kMeaning{.kind = pb::RetrieverKind::kCosine};  // with a random vector
const Recipe kKeyword{{kEpisodeWords}};
const Recipe kHybrid{{kEpisodeWords, kEntityWords, kMeaning}};
const Recipe kGraph{{kEpisodeWords, kEntityWords, kMeaning, {.kind = pb::RetrieverKind::kPpr}},
                    pb::Organize{.kind = pb::OrganizerKind::kFlowPrune},
                    2};

class Node {
 public:
  Node(const std::string& dir, uint64_t groups)
      : vectors_(fill(dir, groups)), groups_(groups), process_(dir, {"--minimal"}) {
    VectorSource source;
    for (size_t i = 0; i < vectors_.size(); ++i) source.next();
    for (int i = 0; i < 1000; ++i) probes_.push_back(source.next());
    // Waits until the node answers and has loaded its indexes.
    while (!process_.channel().call(pb::QueryService::kSearch, request(kHybrid, 0))) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }

  pb::SearchRequest request(const Recipe& recipe, uint64_t number, bool everywhere = false) const {
    Random random(number + 1000);
    pb::SearchRequest request{.query = query(random),
                              .recipe = pb::SearchRecipe{.retrievers = recipe.retrievers,
                                                         .organize = recipe.organize,
                                                         .context_depth = recipe.context_depth},
                              .limit = kResults,
                              .intent = pb::QueryIntent::kFactLookup};
    if (!everywhere) request.group_ids = {group(number % groups_)};
    for (pb::Retriever& retriever : request.recipe->retrievers) {
      if (retriever.kind == pb::RetrieverKind::kBm25) continue;
      retriever.query_vector = probes_[number % probes_.size()];
    }
    return request;
  }

  // The times of so many searches, ascending, in microseconds.
  std::vector<double> times(const Recipe& recipe, uint64_t count, bool everywhere = false) const {
    std::vector<double> times;
    for (uint64_t i = 0; i < count; ++i) {
      const pb::SearchRequest search = request(recipe, i, everywhere);
      const auto start = steady_clock::now();
      must(process_.channel().call(pb::QueryService::kSearch, search));
      times.push_back(
          std::chrono::duration<double, std::micro>(steady_clock::now() - start).count());
    }
    std::ranges::sort(times);
    return times;
  }

  double rate(const Recipe& recipe) const {
    constexpr int kCallers = 64;
    constexpr auto kTime = std::chrono::seconds(2);
    std::atomic<uint64_t> searches = 0;
    const auto start = steady_clock::now();
    {
      std::vector<std::jthread> callers;
      for (uint64_t caller = 0; caller < kCallers; ++caller) {
        callers.emplace_back([&, caller] {
          std::vector<pb::SearchRequest> requests;
          for (uint64_t i = 0; i < 16; ++i) requests.push_back(request(recipe, caller + i * 61));
          for (uint64_t i = 0; steady_clock::now() - start < kTime; ++i, ++searches) {
            must(process_.channel().call(pb::QueryService::kSearch, requests[i % requests.size()]));
          }
        });
      }
    }
    return searches / std::chrono::duration<double>(steady_clock::now() - start).count();
  }

  // The share of the exact ten best that a search by vectors alone finds.
  double recall() const {
    constexpr uint64_t kSearches = 100;
    uint64_t hits = 0;
    for (uint64_t i = 0; i < kSearches; ++i) {
      const pb::SearchRequest search = request({{kMeaning}}, i, true);
      const index::CosineQuery cosine(search.recipe->retrievers[0].query_vector);
      std::vector<std::pair<float, uint64_t>> best;
      for (uint64_t j = 0; j < vectors_.size(); ++j) {
        best.emplace_back(-cosine.similarity_to(vectors_[j].data()), j);
      }
      std::ranges::partial_sort(best, best.begin() + kResults);
      best.resize(kResults);
      for (const auto& result :
           must(process_.channel().call(pb::QueryService::kSearch, search)).results) {
        hits += std::ranges::any_of(best, [&](const auto& entity) {
          return storage::uuid_text(entity_uuid(entity.second)) == result.uuid;
        });
      }
    }
    return static_cast<double>(hits) / (kSearches * kResults);
  }

  // Adds entities, one at a time, as an agent would.
  void write_until(const std::atomic<bool>& is_over) const {
    Random random(3);
    VectorSource source;
    for (uint64_t i = 0; !is_over; ++i) {
      std::string numbers;
      for (const float number : source.next()) numbers += fmt::format("{:.4f},", number);
      numbers.pop_back();
      const std::string uuid = storage::uuid_text(entity_uuid(vectors_.size() + i));
      must(process_.channel().call(
          pb::QueryService::kExecuteCypher,
          {.query = fmt::format(
               "CREATE (:Entity {{uuid: '{}', group_id: '{}', name: '{}'}}); MATCH (n {{uuid: "
               "'{}'}}) CALL db.create.setNodeVectorProperty(n, 'name_embedding', [{}])",
               uuid, group(i % groups_), name(random), uuid, numbers)}));
    }
  }

 private:
  const std::vector<Vector> vectors_;
  const uint64_t groups_;
  const RealNode process_;
  std::vector<Vector> probes_;
};

double median(const std::vector<double>& times) { return times[times.size() / 2]; }

int run(const std::string& dir, uint64_t groups) {
  std::filesystem::create_directories(dir);
  const Node small(dir + "/small", 10);
  const Node node(dir + "/node", groups);
  bool is_good = true;

  constexpr uint64_t kSearches = 2000;
  const auto compare = [&](const char* workload, const Recipe& recipe, const char* aim) {
    // A first round fills the caches.
    for (const Node* either : {&small, &node}) either->times(recipe, kSearches);
    const double alone = median(small.times(recipe, kSearches));
    const double among_many = median(node.times(recipe, kSearches));
    is_good &= among_many <= 5 * alone;
    fmt::print("{:<12} {:>8.0f} us   {:>5.2f} times that of ten groups   must 5, aim {}\n",
               workload, among_many, among_many / alone, aim);
    std::fflush(stdout);
  };
  compare("keyword-1", kKeyword, "200 us");
  fmt::print("keyword-64   {:>8.0f} /s   aim 40000\n", node.rate(kKeyword));
  compare("hybrid-1", kHybrid, "400 us");
  fmt::print("hybrid-64    {:>8.0f} /s   aim 20000\n", node.rate(kHybrid));
  compare("graph-1", kGraph, "2000 us");

  fmt::print("wide-1       {:>8.0f} us   aim 3000\n", median(node.times(kHybrid, 200, true)));
  const double recall = node.recall();
  is_good &= recall >= 0.95;
  fmt::print("wide-recall  {:>8.3f}      must 0.95, aim 0.999\n", recall);

  std::atomic<bool> is_over = false;
  std::jthread writer([&] { node.write_until(is_over); });
  const std::vector<double> busy = node.times(kHybrid, kSearches);
  is_over = true;
  fmt::print("hybrid-busy  {:>8.0f} us   99th percentile, aim 2000\n",
             busy[busy.size() * 99 / 100]);
  return is_good ? 0 : 1;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc < 2) {
    std::fputs("usage: search_bench DIR [GROUPS]\n", stderr);
    return 2;
  }
  return kelbrant::bench::run(argv[1], argc > 2 ? std::stoul(argv[2]) : 1000);
}
