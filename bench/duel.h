// Times two ways of doing one thing. They take turns and each keeps its best round, so that other
// load on the machine favours neither.

#pragma once

#include <algorithm>
#include <chrono>
#include <limits>

#include <benchmark/benchmark.h>

namespace kelbrant::bench {

// Nanoseconds a call.
struct Duel {
  double ours = std::numeric_limits<double>::max();
  double theirs = std::numeric_limits<double>::max();
};

template <typename Ours, typename Theirs>
Duel duel(int calls_per_round, Ours ours, Theirs theirs) {
  constexpr int kRounds = 50;
  const auto round = [&](auto& call) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < calls_per_round; ++i) benchmark::DoNotOptimize(call());
    const auto time = std::chrono::steady_clock::now() - start;
    return std::chrono::duration<double, std::nano>(time).count() / calls_per_round;
  };
  Duel best;
  for (int i = 0; i < kRounds; ++i) {
    best.ours = std::min(best.ours, round(ours));
    best.theirs = std::min(best.theirs, round(theirs));
  }
  return best;
}

}  // namespace kelbrant::bench
