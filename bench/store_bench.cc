// store_bench DIR [WORKLOAD...]
//
// Measures the shard store and the reads of the graph, in stores that it creates under DIR. Prints
// one line a workload: its rate, the rate that it is compared with, their ratio and the goal.

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/file.h"
#include "base/log.h"
#include "store/workload.h"

namespace kelbrant::bench {
namespace {

void run(const std::string& name, const std::string& parent) {
  const std::string dir = parent + "/" + name;
  std::filesystem::remove_all(dir);
  must(FileSystem::real().create_dirs(dir));
  const Outcome outcome = Workload::all().at(name)(dir);
  std::filesystem::remove_all(dir);

  const double ratio = outcome.rate / outcome.comparison_rate;
  fmt::print("{:<13}{:>10.0f} {:<13}against {:>10.0f} {:<28}{:>6.2f}x", name, outcome.rate,
             outcome.unit + "/s", outcome.comparison_rate, outcome.comparison, ratio);
  if (const auto goal = outcome.goal)
    fmt::print("  goal {:.2f}x{}", *goal, ratio < *goal ? "  MISSED" : "");
  fmt::print("\n");
  std::fflush(stdout);
}

int usage() {
  log_line("usage: store_bench DIR [WORKLOAD...]\nworkloads:");
  for (const auto& [name, body] : Workload::all()) log_line("  {}", name);
  return 2;
}

int run_all(const std::string& dir, std::vector<std::string> names) {
  for (const std::string& name : names) {
    if (!Workload::all().contains(name)) return usage();
  }
  if (names.empty()) {
    for (const auto& [name, body] : Workload::all()) names.push_back(name);
  }
  for (const std::string& name : names) run(name, dir);
  return 0;
}

}  // namespace
}  // namespace kelbrant::bench

int main(int argc, char** argv) {
  if (argc < 2) return kelbrant::bench::usage();
  return kelbrant::bench::run_all(argv[1], {argv + 2, argv + argc});
}
