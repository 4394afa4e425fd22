// What requests count between two flushes. Clients decide how much there is to count, so a full map
// takes no new key until it has been flushed; the keys that it has go on counting.

#pragma once

#include <cstddef>
#include <unordered_map>
#include <utility>
#include <vector>

namespace kelbrant::dream {

inline constexpr size_t kMostCounted = 1'000'000;

// Not thread-safe: its owner has to lock it.
template <typename Key, typename Counter, typename Hash = std::hash<Key>>
class CounterMap {
 public:
  explicit CounterMap(size_t most = kMostCounted) : most_(most) {}

  // A new key begins with an empty counter. Null if there is no room for one.
  Counter* find_or_add(const Key& key) {
    if (counters_.size() < most_) return &counters_[key];
    const auto found = counters_.find(key);
    return found == counters_.end() ? nullptr : &found->second;
  }

  // Leaves the map empty. Taking it apart can wait until the lock is released.
  std::unordered_map<Key, Counter, Hash> take() { return std::exchange(counters_, {}); }

 private:
  const size_t most_;
  std::unordered_map<Key, Counter, Hash> counters_;
};

}  // namespace kelbrant::dream
