#include "dream/learning/search_learning.h"

#include <algorithm>
#include <cmath>
#include <utility>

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
  if (results.size() < 2) return;
  const MutexLock lock(mutex_);
  if (lists_.results.size() + results.size() > kMostCounted) return;
  lists_.results.insert(lists_.results.end(), results.begin(), results.end());
  lists_.sizes.push_back(static_cast<uint8_t>(results.size()));
}

std::vector<graph::Coactivation> HebbianBuffer::drain() {
  Lists lists;
  {
    const MutexLock lock(mutex_);
    lists = std::exchange(lists_, {});
  }
  struct Together {
    double mass = 0;
    uint32_t count = 0;
  };
  CounterMap<UuidPair, Together, UuidPairHash> pairs;
  std::span<const ScoredElement> rest = lists.results;
  for (const size_t size : lists.sizes) {
    for (size_t i = 0; i < size; ++i) {
      for (size_t j = i + 1; j < size; ++j) {
        const auto& [a, a_score] = rest[i];
        const auto& [b, b_score] = rest[j];
        Together* const pair = a == b ? nullptr : pairs.find_or_add(std::minmax(a, b));
        if (!pair) continue;
        ++pair->count;
        pair->mass += std::sqrt(positive(a_score) * positive(b_score));
      }
    }
    rest = rest.subspan(size);
  }
  std::vector<graph::Coactivation> records;
  for (const auto& [pair, together] : pairs.take()) {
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
