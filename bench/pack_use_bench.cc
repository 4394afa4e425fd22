// pack_use_bench DIR [WORKLOAD...]
//
// The cost of mounted packs for searches, and the time to fork a pack or to compare two. A line
// ends with the limit that must hold, or is wanted (`aim`).

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "edge/testing/test_port.h"
#include "exec/engine.h"
#include "graph/builtins/names.h"
#include "pack/fork/forker.h"
#include "pack/format/diff/diff.h"
#include "pack/mount/mount_manager.h"
#include "pack_node.h"
#include "storage/uuid.h"
#include "wire/client/channel.h"
#include "wire/pb/memory.h"
#include "wire/pb/query.h"

namespace kelbrant::bench {
namespace {

using std::chrono::steady_clock;

// A pack of entities named after `name`, so that another name gives another CID.
pack::CanonicalPack pack_of(uint64_t records, const std::string& name, uint64_t changed = 0) {
  pack::PackContent content;
  for (uint64_t i = 0; i < records; ++i) {
    const char* const state = i < changed ? "new" : "old";
    must(content.add(pb::PackNode{.local_id = pack::id_of(i),
                                  .labels = {"Entity"},
                                  .name = fmt::format("{} {}", name, i),
                                  .summary = fmt::format("The {} state of number {}.", state, i),
                                  .created_at_us = 1}));
  }
  return must(pack::CanonicalPack::normalize(pack::plain_manifest(), std::move(content), {}));
}

// Installs such a pack and returns its CID.
Bytes install(BenchNode& node, uint64_t records, const std::string& name) {
  const pack::CanonicalPack pack = pack_of(records, name);
  node.install(must(pack::write_to_bytes(pack)), name);  // few installs a minute for each recipient
  return pack.semantic_cid().to_bytes();
}

void mount(const BenchNode& node, const std::string& group_id, const Bytes& cid) {
  must(node.handles().pack_mounts->mount({.group_id = group_id, .pack_cid = cid}, "did:key:z"));
}

// Gives the group 1,000 entities of its own.
void fill(const BenchNode& node, const std::string& group_id) {
  const auto engine = node.handles().coordinator->owner_shard_engines().front();
  pb::EffectsBatch batch{.shard_id = engine->shard()};
  for (uint64_t i = 0; i < 1'000; ++i) {
    batch.effects.push_back(
        pb::Effect::put_node({.uuid = storage::random_uuid().to_bytes(),
                              .labels = {graph::labels::kEntity},
                              .name = fmt::format("entity w{}", i),
                              .group_id = group_id,
                              .acl_tag = storage::AclTag::group_for(group_id).to_bytes(),
                              .created_at_us = 1}));
  }
  must(engine->commit(exec::CommitMode::kBackground, batch));
}

// Keyword searches a second, by so many clients at a time.
double search_rate(const std::string& address, const std::string& word, int clients) {
  const pb::SearchRequest request{
      .group_ids = {"home"},
      .query = word,
      .recipe = pb::SearchRecipe{.retrievers = {{.kind = pb::RetrieverKind::kBm25,
                                                 .index = "node_name_and_summary"}}},
      .limit = 10};
  std::atomic<uint64_t> answers = 0;
  std::atomic<bool> has_ended = false;
  const wire::Channel channel(address);
  const auto start = steady_clock::now();
  std::vector<std::jthread> threads;
  for (int i = 0; i < clients; ++i) {
    threads.emplace_back([&] {
      while (!has_ended) {
        INVARIANT(must(channel.call(pb::QueryService::kSearch, request)).results.size() >= 1,
                  "the word is there");
        ++answers;
      }
    });
  }
  std::this_thread::sleep_for(std::chrono::seconds(3));
  has_ended = true;
  threads.clear();
  return static_cast<double>(answers) / seconds_since(start);
}

// The group has no mounts, but others on the node do.
void search_0(const std::string& dir) {
  BenchNode node(dir);
  fill(node, "home");
  const Bytes cid = install(node, 10, "pack");
  for (int i = 0; i < 10; ++i) mount(node, fmt::format("group {}", i), cid);
  const double few = search_rate(node.address(), "w7", 64);
  for (int i = 10; i < 1'000; ++i) mount(node, fmt::format("group {}", i), cid);
  const double many = search_rate(node.address(), "w7", 64);

  // The same node behind a server without pack methods.
  edge::Routes routes;
  service::add_methods({.coordinator = node.handles().coordinator}, routes);
  const edge::TestPort port({}, std::move(routes));
  const double without = search_rate(port.address(), "w7", 64);
  fmt::print(
      "{:>8.0f} searches/s, {:.2f} times the cost with 1,000 mounts   must be at most 2; {:.2f} of "
      "the rate without a catalog   aim 0.9\n",
      many, few / many, many / without);
}

// The group has mounted one pack, then 256, of which one has the word.
void search_mounted(const std::string& dir) {
  BenchNode node(dir);
  fill(node, "home");
  mount(node, "home", install(node, 10, "needle"));
  const double one = search_rate(node.address(), "7 needle", 8);
  for (int i = 1; i < 256; ++i) {
    mount(node, "home", install(node, 10, fmt::format("pack{}", i)));
  }
  const double many = search_rate(node.address(), "7 needle", 8);
  fmt::print("{:>8.0f} searches/s; with 256 packs {:.0f}, {:.2f} times the cost   aim 3\n", one,
             many, one / many);
}

// Copies a whole pack into a new group.
double fork_seconds(BenchNode& node, uint64_t records, const std::string& group_id) {
  const Bytes cid = install(node, records, group_id);
  mount(node, group_id, cid);
  pb::ForkPackRequest request{.pack_cid = cid, .group_id = group_id, .operation_id = "op"};
  request.selection.set_all(true);
  const auto start = steady_clock::now();
  must(node.handles().pack_forker->fork(request, false));
  return seconds_since(start);
}

double commit_seconds(exec::Engine& engine, int commits) {
  const auto start = steady_clock::now();
  for (int i = 0; i < commits; ++i) {
    must(engine.commit(exec::CommitMode::kForeground,
                       {.request_id = storage::random_uuid().to_bytes()}));
  }
  return seconds_since(start);
}

// Every record is a commit that waits for the disk, whose speed drifts. So there are small forks
// both before and after the large one.
void fork_packs(const std::string& dir) {
  BenchNode node(dir);
  const auto engine = node.handles().coordinator->owner_shard_engines().front();
  double few = 0, commits = 0;
  const auto measure_small = [&](int round) {
    for (int i = 0; i < 5; ++i) {
      few += fork_seconds(node, 200, fmt::format("small{}", 5 * round + i));
      commits += commit_seconds(*engine, 200);
    }
  };
  measure_small(0);
  const double many = fork_seconds(node, 20'000, "large");
  measure_small(1);
  few /= 2'000;
  commits /= 2'000;
  fmt::print(
      "{:>8.0f} records/s, {:.2f} of the cost per record of 200   must be at most 3; {:.2f} of the "
      "rate of single commits   aim 0.5\n",
      20'000 / many, many / few / 20'000, commits / (many / 20'000));
}

void diff_packs(const std::string&) {
  const pack::CanonicalPack base = pack_of(100'000, "entity");
  const pack::CanonicalPack target = pack_of(100'000, "entity", 10);
  const auto start = steady_clock::now();
  const pb::PackDiff diff = pack::diff(
      base, target, {.max_entries = 1'000, .max_value_bytes = 4'096, .max_hunk_bytes = 8'192});
  INVARIANT(diff.entries.size() == 10, "ten records differ");
  fmt::print("{:>8.3f} s   aim 1\n", seconds_since(start));
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("pack_use_bench",
                       {{"search-0", search_0},
                        {"search-256", search_mounted},
                        {"fork-20k", fork_packs},
                        {"diff-100k", diff_packs}},
                       argc, argv);
}
