// store_bench DIR [WORKLOAD...]
//
// Measures the shard store and the reads of the graph, in stores that it creates under DIR. Prints
// one line a workload: its rate, the rate that it is compared with, their ratio and the goal.

#include <string>

#include <fmt/core.h>

#include "store/workload.h"
#include "workloads.h"

namespace kelbrant::bench {
namespace {

void print(const Outcome& outcome) {
  const double ratio = outcome.rate / outcome.comparison_rate;
  fmt::print("{:>10.0f} {:<13}against {:>10.0f} {:<28}{:>6.2f}x", outcome.rate, outcome.unit + "/s",
             outcome.comparison_rate, outcome.comparison, ratio);
  if (const auto goal = outcome.goal)
    fmt::print("  goal {:.2f}x{}", *goal, ratio < *goal ? "  MISSED" : "");
  fmt::print("\n");
}

Workloads all_workloads() {
  Workloads workloads;
  for (const auto& [name, body] : Workload::all()) {
    workloads.emplace_back(name, [&body](const std::string& dir) { print(body(dir)); });
  }
  return workloads;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  using namespace kelbrant::bench;
  return run_workloads("store_bench", all_workloads(), argc, argv);
}
