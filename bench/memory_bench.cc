// memory_bench DIR [TURNS]: a whole node, from an empty store to a large one, as clients see it.
//
//   empty    what a new node takes
//   ingest   64 callers add turns (200,000 unless you say otherwise) in 1,000 groups, in ten
//            rounds. Each lasts until the models, which answer at once, have understood its turns
//   search   hybrid, in one group of that memory: while nothing else goes on, and during `ingest`
//   restart  from `kill -9` to the first answered search
//   idle     a minute without calls
//
// The last round may take at most three times as long as the first, and an idle node less than a
// tenth of one processor. Otherwise the program ends with status 1.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/random.h"
#include "instant_models.h"
#include "real_node.h"
#include "wire/pb/admin_inspect.h"
#include "wire/pb/query.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr uint64_t kGroups = 1'000;
constexpr uint64_t kRounds = 10;

std::string group(uint64_t number) { return fmt::format("group-{}", number); }

struct Usage {
  double processor_seconds = 0;
  double resident_mib = 0;
};

Usage usage_of(const RealNode& node) {
  const std::string process = fmt::format("/proc/{}/", node.pid());
  Usage usage;
  std::ifstream stat(process + "stat");
  std::string field;
  for (int i = 1; i <= 15 && stat >> field; ++i) {
    if (i >= 14)
      usage.processor_seconds += std::stod(field) / static_cast<double>(::sysconf(_SC_CLK_TCK));
  }
  uint64_t pages = 0;
  std::ifstream(process + "statm") >> field >> pages;
  usage.resident_mib =
      static_cast<double>(pages * static_cast<uint64_t>(::sysconf(_SC_PAGESIZE))) / (1 << 20);
  return usage;
}

double disk_mib(const std::string& dir) {
  uint64_t bytes = 0;
  std::error_code gone;  // files come and go
  for (const auto& entry : std::filesystem::recursive_directory_iterator(dir, gone)) {
    if (entry.is_regular_file(gone)) bytes += entry.file_size(gone);
  }
  return static_cast<double>(bytes) / (1 << 20);
}

// The first person of a turn met the other two. Each group has up to 60 of them.
std::string turn(Random& random) {
  return fmt::format("Ada{} met Bob{} and Carl{}", random.below(20), random.below(20),
                     random.below(20));
}

void add_turns(const wire::Channel& node, uint64_t first, uint64_t count) {
  std::atomic<uint64_t> next = first;
  std::vector<std::jthread> callers;
  for (uint64_t caller = 0; caller < 64; ++caller) {
    callers.emplace_back([&, random = Random(first + caller)]() mutable {
      for (uint64_t i; (i = next++) < first + count;) {
        must(node.call(
            pb::MemoryService::kAddEpisode,
            {.group_id = group(i % kGroups), .session_id = "s", .content = turn(random)}));
      }
    });
  }
}

void wait_until_understood(const wire::Channel& node) {
  for (uint64_t i = 0; i < kGroups; ++i) {
    while (must(node.call(pb::AdminInspectService::kGetGroupStats, {.group_id = group(i)}))
               .enrich_queue_depth > 0) {
      std::this_thread::sleep_for(50ms);
    }
  }
}

// In milliseconds.
double search(const wire::Channel& node, Random& random) {
  const pb::SearchRequest request{
      .group_ids = {group(random.below(kGroups))},
      .query = turn(random),
      .recipe =
          pb::SearchRecipe{
              .retrievers = {{.kind = pb::RetrieverKind::kBm25, .index = "episode_content"},
                             {.kind = pb::RetrieverKind::kBm25, .index = "node_name_and_summary"},
                             {.kind = pb::RetrieverKind::kCosine}}},
      .limit = 10,
      .intent = pb::QueryIntent::kFactLookup};
  const auto start = steady_clock::now();
  const auto found = must(node.call(pb::QueryService::kSearch, request));
  if (found.results.empty()) fatal("a search finds nothing");
  return seconds_since(start) * 1000;
}

void print_times(std::vector<double> times, const char* when, const char* aims) {
  std::ranges::sort(times);
  fmt::print("search       {}: {:.1f} ms, 99 % within {:.1f} ms   {}\n", when,
             times[times.size() / 2], times[times.size() * 99 / 100], aims);
}

int measure(const std::string& dir, uint64_t turns) {
  const InstantProvider models;
  RealNode node(dir + "/node");
  connect_models(node.channel(), models.url());
  fmt::print("empty        {:.0f} MiB   aim 100\n", usage_of(node).resident_mib);

  std::vector<double> rounds, searches;
  for (uint64_t round = 0; round < kRounds; ++round) {
    const uint64_t count = turns / kRounds;
    std::atomic<bool> is_understood = false;
    std::thread reader([&, last = round + 1 == kRounds] {
      Random random(1);
      while (last && !is_understood) {
        searches.push_back(search(node.channel(), random));
        std::this_thread::sleep_for(10ms);
      }
    });
    const auto start = steady_clock::now();
    add_turns(node.channel(), round * count, count);
    const double added = seconds_since(start);
    wait_until_understood(node.channel());
    rounds.push_back(seconds_since(start));
    is_understood = true;
    reader.join();
    fmt::print(
        "ingest {:<5} {:.0f} turns/s, added at {:.0f}/s; {:.0f} MiB of memory, {:.0f} on disk\n",
        round + 1, static_cast<double>(count) / rounds.back(), static_cast<double>(count) / added,
        usage_of(node).resident_mib, disk_mib(dir + "/node"));
    std::fflush(stdout);
  }
  const double growth = rounds.back() / rounds.front();
  fmt::print(
      "ingest       the last tenth takes {:.2f} times as long as the first, must 3, aim 1.2; "
      "{:.1f} model calls a turn\n",
      growth, static_cast<double>(models.calls()) / static_cast<double>(turns));
  print_times(std::move(searches), "during ingest", "aim 10 ms for 99 %");

  Random random(2);
  std::vector<double> alone;
  for (int i = 0; i < 3'000; ++i) alone.push_back(search(node.channel(), random));
  print_times(std::move(alone), "alone", "aim 1 ms");

  const auto death = steady_clock::now();
  node.kill();
  node.start();
  search(node.channel(), random);
  fmt::print("restart      {:.1f} s   aim 5\n", seconds_since(death));

  std::this_thread::sleep_for(10s);  // what the start left to do
  const double before = usage_of(node).processor_seconds;
  std::this_thread::sleep_for(60s);
  const double share = (usage_of(node).processor_seconds - before) / 60;
  fmt::print("idle         {:.1f} % of a processor, must 10, aim 1\n", share * 100);
  return growth <= 3 && share < 0.1 ? 0 : 1;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc < 2) {
    kelbrant::log_line("usage: memory_bench DIR [TURNS]");
    return 2;
  }
  return kelbrant::bench::measure(argv[1], argc > 2 ? std::stoull(argv[2]) : 200'000);
}
