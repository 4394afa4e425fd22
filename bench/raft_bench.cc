// raft_bench DIR: how fast a group answers 100-byte commands, with a fully synced log and a state
// machine that stores each command with the marker in a real shard store.
//
// Every goal is a ratio. A disk's speed drifts, so the two sides of one take turns in short rounds,
// and each rate is the median of its rounds.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "base/random.h"
#include "base/testing/test.h"
#include "raft_core_workload.h"
#include "raft_disk_workload.h"
#include "raft_workload.h"
#include "storage/key.h"
#include "wire/codec.h"

namespace kelbrant::bench {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr int kRounds = 41;
constexpr uint64_t kEntriesBehind = 1'000'000;

// The `durable-N` of rivize_bench: one synced commit of a new 100-byte row for each write.
class BareEngine {
 public:
  explicit BareEngine(const std::string& dir)
      : db_(must(rivize::DB::open({.path = dir,
                                   .unified_memtable = true,
                                   .unified_sync_mode = rivize::SyncMode::kFull,
                                   .block_cache_bytes = 512 << 20}))),
        rows_(*must(db_.create_column_families({{"rows", {}}})).front()) {}

  void write() {
    rivize::Txn txn = db_.begin();
    const uint64_t row = next_++;
    const auto key = storage::Key::of(uint32_t{1}, Random(row / 20).next(), Random(row).next());
    must(txn.put(rows_, key, row_));
    must(txn.commit());
  }

 private:
  rivize::DB db_;
  rivize::ColumnFamily& rows_;
  const Bytes row_ = Bytes(100, 'r');
  std::atomic<uint64_t> next_ = 0;
};

// Runs one round, and returns its rate.
using Subject = std::function<double()>;

std::vector<double> median_rates(const std::vector<Subject>& subjects) {
  std::vector<std::vector<double>> rounds(subjects.size());
  for (int round = 0; round < kRounds; ++round) {
    for (size_t i = 0; i < subjects.size(); ++i) rounds[i].push_back(subjects[i]());
  }
  std::vector<double> medians;
  for (const std::vector<double>& rates : rounds) medians.push_back(median(rates));
  return medians;
}

// Entries a second with which a lagging member catches up, in the first and the second half.
std::pair<double, double> catch_up(const std::string& dir) {
  Group group(dir, {0, 1, 2});
  group.network().isolate(2);
  for (uint64_t i = 1; i <= kEntriesBehind; ++i) {
    if (i % 5000 == 0) {
      group.write();
    } else {
      group.node(0).inbox().post(raft::msg::Propose{wire::encode(exec::command(kText)), {}});
    }
  }
  const auto reach = [&](raft::Index index) {
    const raft::Index from = group.node(2).applied();
    const auto start = steady_clock::now();
    while (group.node(2).applied() < index) std::this_thread::sleep_for(1ms);
    return static_cast<double>(group.node(2).applied() - from) / seconds_since(start);
  };
  const raft::Index behind = group.node(2).shared_status().last_log();
  group.network().heal();
  // The member starts to catch up with the leader's next heartbeat.
  while (group.node(2).shared_status().last_log() <= behind) std::this_thread::sleep_for(1ms);
  const double first_half = reach(kEntriesBehind / 2);
  return {first_half, reach(group.node(0).committed())};
}

void report(const std::string& name, double rate, const std::string& other, double other_rate,
            std::optional<double> goal) {
  const double ratio = rate / other_rate;
  const std::string verdict =
      goal ? fmt::format("goal {}{}", *goal, ratio < *goal ? ": MISSED" : "") : "for comparison";
  fmt::print("{:<13}{:>9.0f}/s  {:>6.2f} of {} ({:.0f}/s), {}\n", name, rate, ratio, other,
             other_rate, verdict);
  std::fflush(stdout);
}

void report_bare_disk(const std::string& dir) {
  BareDisk one(dir + "/disk-1", 1);
  BareDisk three(dir + "/disk-3", 3);
  const std::vector<double> rates =
      median_rates({[&] { return one.writes_per_second(kRoundTime); },
                    [&] { return three.writes_per_second(kRoundTime); }});
  report("disk-3", rates[1], "disk-1", rates[0], std::nullopt);
}

void run(const std::string& dir) {
  double propose_64 = 0;
  for (const int writers : {1, 8, 64}) {
    const auto name = [&](std::string_view kind) { return fmt::format("{}-{}", kind, writers); };
    BareEngine engine(dir + '/' + name("durable"));
    Group one(dir + '/' + name("propose"), {0});
    const auto writing_to = [writers](auto& target) -> Subject {
      return [writers, &target] { return writes_per_second(writers, [&] { target.write(); }); };
    };
    std::vector<Subject> subjects = {writing_to(engine), writing_to(one)};
    std::optional<Group> three;
    if (writers != 8) {
      three.emplace(dir + '/' + name("replicate"), std::vector<raft::NodeId>{0, 1, 2});
      subjects.push_back(writing_to(*three));
    }
    const std::vector<double> rates = median_rates(subjects);
    report(name("propose"), rates[1], name("durable"), rates[0], writers == 1 ? 0.5 : 0.7);
    if (three) report(name("replicate"), rates[2], name("propose"), rates[1], 0.5);
    if (writers == 1) report_bare_disk(dir);
    propose_64 = rates[1];
  }
  const auto [first_half, second_half] = catch_up(dir + "/catch-up");
  report("catch-up", second_half, "its first half", first_half, 0.8);
  std::vector<double> core(7);
  for (double& rate : core) rate = raft_core_commands_per_second(1'000'000);
  report("core", median(core), "propose-64", propose_64, 20);
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc != 2) {
    fmt::print(stderr, "usage: raft_bench DIR\n");
    return 2;
  }
  const std::string dir = fmt::format("{}/run-{:x}", argv[1], kelbrant::fresh_seed());
  kelbrant::bench::run(dir);
  std::filesystem::remove_all(dir);
}
