#include "dream/search_learning.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace kelbrant::dream {
namespace {

// NaN counts as 0.
double positive(float score) { return score > 0 ? score : 0; }

template <typename T>
std::span<const T> teaching(std::span<const T> results) {
  return results.first(std::min(results.size(), kMostPaired));
}

}  // namespace

void HebbianBuffer::record_result_set(std::span<const ScoredElement> results) {
  results = teaching(results);
  const MutexLock lock(mutex_);
  for (size_t i = 0; i < results.size(); ++i) {
    for (size_t j = i + 1; j < results.size(); ++j) {
      const auto& [a, a_score] = results[i];
      const auto& [b, b_score] = results[j];
      if (a == b) continue;
      Together* const pair = pairs_.find_or_add(std::minmax(a, b));
      if (!pair) continue;
      if (pair->count < std::numeric_limits<uint32_t>::max()) ++pair->count;
      pair->mass += std::sqrt(positive(a_score) * positive(b_score));
    }
  }
}

std::vector<graph::Coactivation> HebbianBuffer::drain() {
  decltype(pairs_.take()) taken;
  {
    const MutexLock lock(mutex_);
    taken = pairs_.take();
  }
  std::vector<graph::Coactivation> records;
  records.reserve(taken.size());
  for (const auto& [pair, together] : taken) {
    records.push_back({pair.first, pair.second, together.mass, together.count});
  }
  return records;
}

void PasBuffer::record_transitions(std::span<const graph::Uuid16> earlier,
                                   std::span<const graph::Uuid16> later) {
  const MutexLock lock(mutex_);
  for (const graph::Uuid16& from : teaching(earlier)) {
    for (const graph::Uuid16& to : teaching(later)) {
      if (from == to) continue;
      if (uint64_t* const count = counts_.find_or_add({from, to})) ++*count;
    }
  }
}

std::vector<graph::TransitionDelta> PasBuffer::drain() {
  decltype(counts_.take()) taken;
  {
    const MutexLock lock(mutex_);
    taken = counts_.take();
  }
  std::vector<graph::TransitionDelta> records;
  records.reserve(taken.size());
  for (const auto& [pair, count] : taken) records.push_back({pair.first, pair.second, count});
  return records;
}

}  // namespace kelbrant::dream
