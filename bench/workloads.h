// The command line that benchmarks with several workloads share: `NAME DIR [WORKLOAD...]` runs the
// named ones, or all, each in a new directory under DIR that is removed afterwards.

#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <fmt/core.h>
#include <malloc.h>

#include "base/files/file.h"
#include "base/log.h"
#include "base/testing/test.h"

namespace kelbrant::bench {

// A workload prints its results behind its name, which stands there already.
using Workloads = std::vector<std::pair<std::string, std::function<void(const std::string& dir)>>>;

// A figure of this process in bytes, such as "VmRSS:" or "VmHWM:".
inline uint64_t memory(std::string_view line) {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;) {
    if (word == line && status >> word) return std::stoull(word) << 10;
  }
  return 0;
}

// How far memory grows during the work, in bytes.
inline uint64_t peak_growth(const std::function<void()>& work) {
  malloc_trim(0);
  const uint64_t before = memory("VmRSS:");
  std::ofstream("/proc/self/clear_refs") << 5;  // the peak starts anew
  work();
  return std::max(memory("VmHWM:"), before) - before;
}

inline double seconds_since(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double seconds_of(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return seconds_since(start);
}

// The shortest of several runs, so that other load on the machine does not count.
inline double least_seconds(int times, const std::function<void()>& work) {
  double least = seconds_of(work);
  for (int i = 1; i < times; ++i) least = std::min(least, seconds_of(work));
  return least;
}

// Returns the status of the process.
inline int run_workloads(std::string_view program, const Workloads& workloads, int argc,
                         char** argv) {
  const std::vector<std::string> chosen(argv + std::min(argc, 2), argv + argc);
  const bool all_known = std::ranges::all_of(chosen, [&](const std::string& name) {
    return std::ranges::count(workloads, name, &Workloads::value_type::first) > 0;
  });
  if (argc < 2 || !all_known) {
    log_line("usage: {} DIR [WORKLOAD...]\nworkloads:", program);
    for (const auto& [name, body] : workloads) log_line("  {}", name);
    return 2;
  }
  for (const auto& [name, body] : workloads) {
    if (!chosen.empty() && std::ranges::count(chosen, name) == 0) continue;
    const std::string dir = fmt::format("{}/{}", argv[1], name);
    std::filesystem::remove_all(dir);
    must(FileSystem::real().create_dirs(dir));
    fmt::print("{:<13}", name);
    std::fflush(stdout);
    body(dir);
    std::fflush(stdout);
    std::filesystem::remove_all(dir);
  }
  return 0;
}

}  // namespace kelbrant::bench
