// The workloads of `store_bench`. Each registers itself from a file of this folder, and measures
// both its subject and whatever its goal compares that with:
//
//   const Workload kCommit("commit-40", [](const std::string& dir) {
//     ...
//     return Outcome{"commits", over_twelve, "in one family", in_one, 0.9};
//   });

#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/function_ref.h"
#include "base/random.h"
#include "base/result.h"
#include "base/testing/test.h"
#include "storage/ids.h"
#include "storage/store.h"

namespace kelbrant::bench {

struct Outcome {
  std::string unit;  // what the two rates count, a second
  double rate = 0;
  std::string comparison;
  double comparison_rate = 0;
  std::optional<double> goal;  // the least that `rate / comparison_rate` should be
};

class Workload {
 public:
  // `dir` is new and empty, and removed afterwards.
  using Body = std::function<Outcome(const std::string& dir)>;

  Workload(std::string name, Body body) { all().emplace(std::move(name), std::move(body)); }

  static std::map<std::string, Body>& all() {
    static std::map<std::string, Body> workloads;
    return workloads;
  }
};

// A store with the settings of a node with 4 GiB of memory, whatever this machine has.
inline std::shared_ptr<storage::Store> open_store(const std::string& dir,
                                                  uint64_t block_cache_bytes = 64 << 20) {
  return must(storage::Store::open(
      dir, {.budget = storage::MemoryBudget::from_ceiling(uint64_t{4} << 30, "benchmark"),
            .block_cache_bytes = block_cache_bytes,
            .no_fsync = false}));
}

inline storage::Uuid16 random_uuid(Random& random) {
  storage::Uuid16 uuid;
  store_be(&uuid.bytes[0], random.next());
  store_be(&uuid.bytes[8], random.next());
  return uuid;
}

// `count` divided by the seconds that `work` takes.
inline double per_second(uint64_t count, FunctionRef<void()> work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  return static_cast<double>(count) / elapsed.count();
}

// The best rate of each over so many rounds. They take turns, so that other load favours neither.
inline std::pair<double, double> best_of(int rounds, FunctionRef<double()> first,
                                         FunctionRef<double()> second) {
  std::pair<double, double> best;
  for (int round = 0; round < rounds; ++round) {
    best.first = std::max(best.first, first());
    best.second = std::max(best.second, second());
  }
  return best;
}

}  // namespace kelbrant::bench
