// The costs of writing and reading a node's debug log, and of a scrape by Prometheus. Each function
// is a workload of admin_bench.

#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "logs/debug_log.h"
#include "node/node_metrics.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "workloads.h"

namespace kelbrant::bench {

// A node with a debug log, as a client meets it.
class LoggingNode {
 public:
  explicit LoggingNode(const std::string& dir)
      : store_(must(storage::LogStore::open(dir + "/debug-log"))),
        log_(std::make_shared<logs::DebugLog>(0, store_)),
        node_(dir, {.debug_sink = log_, .debug_log = log_}) {}

  // Adds log entries of the size that a call writes.
  void fill(uint64_t events) {
    std::vector<storage::LogEntry> entries;
    for (uint64_t i = 1; i <= events; ++i) {
      const storage::Uuid16 id = storage::numbered_uuid(i);
      const pb::DebugEvent event{.event_id = id.to_bytes(),
                                 .ts_us = static_cast<int64_t>(i),
                                 .seq = store_->take_seq(),
                                 .category = pb::DebugCategory::kApi,
                                 .stage = pb::DebugStage::kAddEpisode,
                                 .group_id = fmt::format("group-{}", i % 100),
                                 .title = "episode ingested — enrichment pending",
                                 .input_summary = fmt::format(
                                     "content 64 B: \"{}{}\"",
                                     i == 1 ? "A Platypus " : "A sentence ", std::string(53, 'x')),
                                 .output_summary = fmt::format("episode {} · enrich_state 0", i),
                                 .status = pb::DebugStatus::kOk};
      entries.push_back({event.seq, event.ts_us, id, wire::encode(event)});
      if (entries.size() < 5000 && i < events) continue;
      must(store_->append_at(entries));
      entries.clear();
    }
  }

  size_t list(const pb::GetLogsRequest& request) const {
    return must(node_.call(pb::LogService::kGetLogs, request)).events.size();
  }

  void capture(bool enabled) { log_->configure(enabled, {.max_records = 100'000}); }

  // Turns a second, of 64 callers.
  double add_turns() const {
    constexpr int kCallers = 64;
    std::atomic<uint64_t> turns = 0;
    const double seconds = seconds_of([&] {
      std::vector<std::jthread> callers;
      for (int caller = 0; caller < kCallers; ++caller) {
        callers.emplace_back([&, caller] {
          const pb::AddEpisodeRequest turn{.group_id = "g",
                                           .session_id = fmt::format("s{}", caller),
                                           .content = std::string(200, 'x')};
          const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
          for (; std::chrono::steady_clock::now() < end; ++turns) {
            must(node_.call(pb::MemoryService::kAddEpisode, turn));
          }
        });
      }
    });
    return static_cast<double>(turns) / seconds;
  }

 private:
  const std::shared_ptr<storage::LogStore> store_;
  const std::shared_ptr<logs::DebugLog> log_;
  const service::TestNode node_;
};

inline void log_page(const std::string& dir) {
  const auto newest = [&](const std::string& name, uint64_t events) {
    LoggingNode node(dir + name);
    node.fill(events);
    return least_seconds(200, [&] { node.list({.limit = 100}); });
  };
  const double small = newest("/small", 1'000), large = newest("/large", 100'000);
  fmt::print(
      "newest 100 of 1,000 in {:.2f} ms, of 100,000 in {:.2f} ms: {:.1f} times (must 3, aim "
      "1){}\n",
      1e3 * small, 1e3 * large, large / small, large > 3 * small ? "  MISSED" : "");
}

inline void log_search(const std::string& dir) {
  LoggingNode node(dir);
  node.fill(100'000);
  size_t found = 0;
  const double seconds =
      least_seconds(5, [&] { found = node.list({.filter = pb::LogFilter{.text = "platypus"}}); });
  fmt::print("{} of 100,000 events by a rare word in {:.0f} ms (aim 200)\n", found, 1e3 * seconds);
}

// Runs with and without capture take turns, since a disk's speed drifts.
inline void capture(const std::string& dir) {
  constexpr int kRounds = 7;
  LoggingNode node(dir);
  std::vector<double> off, on;
  for (int round = 0; round < kRounds; ++round) {
    for (const bool enabled : {false, true}) {
      node.capture(enabled);
      (enabled ? on : off).push_back(node.add_turns());
    }
  }
  for (auto* rates : {&off, &on}) std::ranges::sort(*rates);
  const double median_off = off[kRounds / 2], median_on = on[kRounds / 2];
  fmt::print("{:.0f} turns/s with capture, {:.0f} without: {:.2f} (aim 0.9)\n", median_on,
             median_off, median_on / median_off);
}

inline void scrape(const std::string& dir) {
  constexpr uint64_t kCheckpoints = 500'000;
  const auto engine = must(exec::Engine::open(dir));
  const graph::Store& store = engine->store();
  for (uint64_t next = 0; next < kCheckpoints;) {
    rivize::Txn txn = store.begin();
    for (const uint64_t end = next + 10'000; next < end; ++next) {
      const pb::EnrichCheckpoint checkpoint{.state = pb::EnrichState(next % 12),
                                            .session_uuid = storage::numbered_uuid(1).to_bytes(),
                                            .seq = next,
                                            .group_id = "group"};
      must(txn.put(store[graph::Cf::kEnrichment],
                   storage::keys::enrichment_key(engine->shard(), storage::numbered_uuid(next)),
                   wire::encode(checkpoint)));
    }
    must(txn.commit());
  }
  node::NodeMetrics metrics(std::make_shared<cluster::Coordinator>(engine),
                            std::make_shared<inference::SharedRoleRegistry>());
  const double first = seconds_of([&] { metrics.page(); });
  const double all = seconds_of([&] {
    for (int page = 0; page < 100; ++page) metrics.page();
  });
  fmt::print("the first page in {:.0f} ms, 100 more in {:.0f} ms: {:.1f} times (must 10){}\n",
             1e3 * first, 1e3 * all, all / first, all > 10 * first ? "  MISSED" : "");
}

}  // namespace kelbrant::bench
