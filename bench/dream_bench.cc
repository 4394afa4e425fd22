// dream_bench DIR [WORKLOAD...]
//
// The cost of dreams on an idle node, and of learning from searches.
//
//   tick          a scheduler's first look at 200,000 episodes, all consolidated, in 10 groups and
//                 in 1,000
//   poll          the pool's look at its queue, with 100 finished jobs and with 100,000
//   hebbian       writing associations between nodes: 20,000 new pairs and 200,000, half of them
//                 with one busy node
//   record        searches of 20 results by a node that learns from them, and by one that does not
//
// A thousand groups may cost at most three times as much as ten, 100,000 finished jobs at most five
// times as much as 100, and ten times the pairs at most 30 times as much. Otherwise the program
// ends with status 1.

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "dream/learning/learning_publisher.h"
#include "dream/learning/stats_buffer.h"
#include "dream/pool.h"
#include "dream/scheduler.h"
#include "duel.h"
#include "exec/testing/searched_shard.h"
#include "graph/learning/coactivation.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using storage::numbered_uuid;

bool all_musts_hold = true;

// The fastest of several calls, in microseconds.
double best_of(int calls, const std::function<void()>& call) {
  return 1e6 * least_seconds(calls, call);
}

// Prints how the second cost compares with the first, and whether that is allowed.
void compare(double few_us, double many_us, double must) {
  const double ratio = many_us / few_us;
  const bool holds = ratio <= must;
  all_musts_hold = all_musts_hold && holds;
  fmt::print("{:.2f} us, and {:.2f} us with more: {:.2f} times{}\n", few_us, many_us, ratio,
             holds ? "" : fmt::format(" (at most {} are allowed)", must));
}

void put_all(exec::SearchedShard& shard, uint64_t count, auto make) {
  constexpr uint64_t kBatch = 1000;
  for (uint64_t i = 0; i < count;) {
    std::vector<pb::Effect> effects;
    for (const uint64_t end = std::min(count, i + kBatch); i < end; ++i) effects.push_back(make(i));
    shard.put(std::move(effects));
  }
}

const std::shared_ptr<const dream::DreamPolicies>& policies() {
  static const auto kPolicies = std::make_shared<const dream::DreamPolicies>(
      nullptr, std::make_shared<const settings::Resolver>());
  return kPolicies;
}

void tick(const std::string&) {
  const auto cost_of = [](uint64_t groups) {
    exec::SearchedShard shard;
    put_all(shard, 200'000, [&](uint64_t i) {
      const std::string group = fmt::format("group-{}", i % groups);
      pb::NodeRecord episode = exec::episode(i, "what was said, in a few words", 1, group);
      episode.name = "what was said, in a few words";
      episode.attributes.insert_or_assign("consolidated_at", pb::PValue::int_value(1));
      return pb::Effect::put_node(std::move(episode));
    });
    const auto look = [&] {
      // A new scheduler, since later calls count only the episodes of groups with new nodes.
      dream::DreamScheduler(shard.engine(), policies(),
                            std::make_shared<inference::InferenceLimits>())
          .schedule_once();
    };
    look();  // queues the abstractions
    return best_of(5, look);
  };
  compare(cost_of(10), cost_of(1000), 3);
}

void poll(const std::string&) {
  const auto cost_of = [](uint64_t jobs) {
    exec::SearchedShard shard;
    put_all(shard, jobs, [](uint64_t i) {
      const Bytes uuid = numbered_uuid(i).to_bytes();
      return pb::Effect::put_dream_job({.job_uuid = uuid,
                                        .job = pb::DreamJob{.job_uuid = uuid,
                                                            .scope = pb::DreamScope::group_id("g1"),
                                                            .state = pb::DreamState::kDone}});
    });
    dream::DreamPool pool(std::make_shared<dream::DreamWorker>(
        dream::DreamCollaborators{.node_id = "bench",
                                  .engine = shard.engine(),
                                  .policies = policies(),
                                  .roles = std::make_shared<inference::SharedRoleRegistry>(),
                                  .prompts = std::make_shared<inference::PromptRegistry>(),
                                  .limits = std::make_shared<inference::InferenceLimits>()}));
    must(pool.poll_once());
    return best_of(1000, [&] { must(pool.poll_once()); });
  };
  compare(cost_of(100), cost_of(100'000), 5);
}

// Writes the pairs of a Hebbian pass, half of which have one node in common.
void hebbian(const std::string&) {
  double longest_wait_us = 0;
  double idle_us = 0;
  const auto cost_of = [&](uint64_t pairs) {
    exec::SearchedShard shard;
    put_all(shard, 2 * pairs + 1,
            [](uint64_t i) { return pb::Effect::put_node(exec::entity(i, "somebody")); });
    std::vector<graph::Coactivation> together;
    for (uint64_t i = 0; i < pairs; ++i) {
      const uint64_t first = i % 2 == 0 ? 0 : 2 * i + 1;
      together.push_back({numbered_uuid(first), numbered_uuid(2 * i + 2), 1, 5});
    }
    must(graph::flush_coact(shard.engine()->store(), 0, together, Clock::system().now_us()));

    dream::LearningPublisher learned(*shard.engine());
    const auto pass = [&] { return best_of(1, [&] { must(learned.materialize_hebbian()); }); };
    double cost = 0;
    {
      const std::jthread client([&](const std::stop_token& stop) {
        const auto write = [&] { shard.put(exec::entity(1, "somebody else")); };
        while (!stop.stop_requested()) {
          longest_wait_us = std::max(longest_wait_us, best_of(1, write));
        }
      });
      cost = pass();
    }
    idle_us = pass();
    return cost;
  };
  const double few_us = cost_of(20'000);
  compare(few_us, cost_of(200'000), 30);
  fmt::print(
      "{:<13}the next pass takes {:.0f} us; a client that wrote meanwhile has waited {:.0f} us at "
      "most\n",
      "", idle_us, longest_wait_us);
}

// Searches as clients make them, of a node that learns from them and of one that does not.
void record(const std::string& dir) {
  const auto open = [&](const std::string& name, const service::Collaborators& with) {
    auto node = std::make_unique<service::TestNode>(dir + "/" + name, with);
    for (uint64_t i = 0; i < 20; ++i) {
      must(node->engine().commit(exec::CommitMode::kBackground,
                                 {.shard_id = node->engine().shard(),
                                  .effects = {pb::Effect::put_node(exec::entity(i, "an apple"))}}));
    }
    return node;
  };
  const pb::SearchRequest apples{
      .group_ids = {"g1"},
      .query = "apple",
      .recipe = pb::SearchRecipe{.retrievers = {{.kind = pb::RetrieverKind::kBm25,
                                                 .index = "node_name_and_summary"}}},
      .limit = 20};
  const auto search = [&](const service::TestNode& node) {
    return must(node.call(pb::QueryService::kSearch, apples)).results.size();
  };
  const auto learning = std::make_shared<dream::SearchLearning>();
  const auto stats = std::make_shared<dream::StatsBuffer>();
  const auto learns = open("learns", {.stats = stats, .learning = learning});
  const auto forgets = open("forgets", {});
  INVARIANT(search(*learns) == 20 && search(*forgets) == 20, "every node is found");
  const Duel time = duel(200, [&] { return search(*learns); }, [&] { return search(*forgets); });
  fmt::print("{:.0f} us for a search, and {:.0f} us without the buffers: {:.0f} % of the rate\n",
             time.ours / 1000, time.theirs / 1000, 100 * time.theirs / time.ours);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  const int status = run_workloads(
      "dream_bench", {{"tick", tick}, {"poll", poll}, {"hebbian", hebbian}, {"record", record}},
      argc, argv);
  return status != 0 ? status : all_musts_hold ? 0 : 1;
}
