// pack_install_bench DIR [WORKLOAD...]
//
// The costs of installing packs, also for other writers of the shard, and of exports. The
// installing node is a cluster of one, with every commit synced. A line ends with the limit that
// must hold, or is wanted (`aim`).

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/testing/test.h"
#include "graph/builtins/names.h"
#include "pack_node.h"
#include "service/packs/pack_service.h"
#include "service/testing/test_node.h"
#include "wire/client/channel.h"
#include "wire/pb/memory.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

using namespace pack;
using std::chrono::steady_clock;

// Installs a pack, and a small one to compare with on the same node, so that both meet one disk.
void compare(const std::string& dir, uint64_t records, size_t text_size, std::string_view goal) {
  constexpr uint64_t kSmall = 5'000;
  const Bytes small = file_of(kSmall, 150), other = file_of(records, text_size);
  BenchNode node(dir);
  const auto few = node.install(small), many = node.install(other);
  const bool is_large = text_size > 1000;
  const double unit = is_large ? static_cast<double>(other.size()) / small.size()
                               : static_cast<double>(records) / kSmall;
  fmt::print(
      "{:>8.0f} records/s, {:>5.1f} MB/s, {:.2f} of install-5k's cost per {}, {:>4} MB more "
      "to verify   {}\n",
      records / many.seconds, other.size() / 1e6 / many.seconds, many.seconds / few.seconds / unit,
      is_large ? "byte" : "record",
      (many.checking_bytes - std::min(many.checking_bytes, few.checking_bytes)) / 1'000'000, goal);
}

void install_5k(const std::string& dir) {
  const Bytes file = file_of(5'000, 150);
  BenchNode node(dir);
  fmt::print("{:>8.0f} records/s   aim 20000\n", 5'000 / node.install(file).seconds);
}

void install_500k(const std::string& dir) {
  compare(dir, 500'000, 150, "must cost at most 3, and 256 MB; aim 20000 records/s");
}

void install_large(const std::string& dir) { compare(dir, 256, 1'000'000, "must cost at most 5"); }

void write_beside(const std::string& dir) {
  const Bytes file = file_of(500'000, 150);
  BenchNode node(dir);
  std::vector<double> waits;
  uint64_t failures = 0;
  std::atomic<bool> has_ended = false;
  std::thread client([&] {
    const wire::Channel channel(node.address());
    while (!has_ended) {
      const auto start = steady_clock::now();
      failures +=
          !channel.call(pb::MemoryService::kAddEpisode,
                        {.group_id = "home", .session_id = "s", .content = Bytes(256, 't')});
      waits.push_back(seconds_since(start) * 1000);
    }
  });
  node.install(file);
  has_ended = true;
  client.join();
  std::ranges::sort(waits);
  fmt::print("{:>8} calls, {} failed   must be 0; 99 % within {:.1f} ms   aim 50\n", waits.size(),
             failures, waits[waits.size() * 99 / 100]);
}

// A group of so many records, half of them edges, of about 300 bytes each.
void fill(exec::Engine& engine, uint64_t records) {
  constexpr uint64_t kAtOnce = 500;
  const Bytes tag = storage::AclTag::group_for("home").to_bytes();
  const uint64_t nodes = records / 2;
  Random random(records);
  for (uint64_t from = 0; from < nodes; from += kAtOnce) {
    pb::EffectsBatch batch{.shard_id = engine.shard()};
    for (uint64_t i = from; i < from + kAtOnce; ++i) {
      batch.effects.push_back(pb::Effect::put_node({.uuid = id_of(i),
                                                    .labels = {graph::labels::kEntity},
                                                    .name = fmt::format("Person {}", i),
                                                    .group_id = "home",
                                                    .acl_tag = tag,
                                                    .created_at_us = 1,
                                                    .summary = text(random, 200)}));
      batch.effects.push_back(pb::Effect::put_edge({.edge_uuid = id_of(nodes + i),
                                                    .etype = graph::etypes::kRelatesTo,
                                                    .src = id_of(i),
                                                    .dst = id_of(i - i % 2),
                                                    .fact = text(random, 150),
                                                    .group_id = "home",
                                                    .acl_tag = tag,
                                                    .t_created_us = 1}));
    }
    must(engine.commit(exec::CommitMode::kBackground, batch));
  }
}

// The quickest of some exports, from the request to the last byte.
double export_seconds(const std::string& dir, uint64_t records) {
  const auto staging = std::make_shared<const StagingStore>(dir + "/packs");
  const service::TestNode node(dir,
                               {.packs = std::make_shared<const service::PackService>(staging)});
  fill(node.engine(), records);
  pb::ExportPackRequest request{.source_group_id = "home",
                                .content_categories = {pb::PackContentCategory::kEntityTopic,
                                                       pb::PackContentCategory::kFactEdge},
                                .manifest_metadata = plain_manifest().core};
  request.manifest_metadata->created_at_us = 1;
  double quickest = 1e9;
  for (int round = 0; round < 3; ++round) {
    const auto start = steady_clock::now();
    auto chunks = node.channel().read(pb::PackService::kExportPack, request,
                                      {.metadata = {service::Caller::reader("home").header}});
    while (must(chunks.next())) {
    }
    quickest = std::min(quickest, seconds_since(start));
  }
  return quickest;
}

void export_5k(const std::string& dir) {
  fmt::print("{:>8.0f} records/s   aim 100000\n", 5'000 / export_seconds(dir, 5'000));
}

void export_500k(const std::string& dir) {
  const double few = export_seconds(dir + "/few", 5'000);
  const double many = export_seconds(dir + "/many", 500'000);
  fmt::print(
      "{:>8.0f} records/s, {:.2f} of export-5k's cost per record   must be at most 3; aim "
      "100000 records/s\n",
      500'000 / many, many / few / 100);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("pack_install_bench",
                       {{"install-5k", install_5k},
                        {"install-500k", install_500k},
                        {"install-large", install_large},
                        {"write-beside", write_beside},
                        {"export-5k", export_5k},
                        {"export-500k", export_500k}},
                       argc, argv);
}
