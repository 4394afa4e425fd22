// A map of bounded size that clients fill: a new entry evicts the oldest.

#pragma once

#include <cstddef>
#include <list>
#include <unordered_map>
#include <utility>

#include "base/result.h"

namespace kelbrant {

// Not thread-safe: its owner has to lock it.
template <typename Key, typename Value, typename Hash = std::hash<Key>>
class RecentMap {
 public:
  explicit RecentMap(size_t most) : most_(most) {
    INVARIANT(most > 0, "there is room for what is put");
  }

  // Null if there is none. The pointer holds until the next `put` or `clear`.
  Value* find(const Key& key) {
    const auto found = places_.find(key);
    return found == places_.end() ? nullptr : &found->second->second;
  }

  // Replaces an earlier value, and counts as new in any case.
  void put(const Key& key, Value value) {
    const auto [place, is_new] = places_.try_emplace(key, entries_.end());
    if (!is_new) entries_.erase(place->second);
    entries_.emplace_back(key, std::move(value));
    place->second = std::prev(entries_.end());
    if (places_.size() <= most_) return;
    places_.erase(entries_.front().first);
    entries_.pop_front();
  }

  void clear() {
    places_.clear();
    entries_.clear();
  }

 private:
  using Entries = std::list<std::pair<Key, Value>>;

  const size_t most_;
  Entries entries_;  // the oldest first
  std::unordered_map<Key, typename Entries::iterator, Hash> places_;
};

}  // namespace kelbrant
