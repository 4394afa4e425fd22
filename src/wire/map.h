// The map fields of records: a vector of pairs, sorted by key, behind the interface of `std::map`.
//
// Records hold few entries and are mostly decoded, read and encoded in order, which a vector does
// with one allocation. The price: inserting or erasing moves the later entries and invalidates
// references. Add many entries in ascending order, or hand them to the constructor all at once.

#pragma once

#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/result.h"

namespace kelbrant::wire {

namespace runtime {
struct MapAccess;
}

template <typename K, typename V>
class Map {
 public:
  using key_type = K;
  using mapped_type = V;
  using value_type = std::pair<K, V>;  // never change a key through an iterator
  using size_type = size_t;
  using iterator = typename std::vector<value_type>::iterator;
  using const_iterator = typename std::vector<value_type>::const_iterator;
  using KeyView = std::conditional_t<std::is_same_v<K, std::string>, std::string_view, K>;

  Map() = default;

  // The entries may come in any order; of two with the same key the later wins.
  explicit Map(std::vector<value_type> entries) : entries_(std::move(entries)) { sort(); }
  Map(std::initializer_list<value_type> entries) : entries_(entries) { sort(); }
  template <typename Iterator>
  Map(Iterator first, Iterator last) : entries_(first, last) {
    sort();
  }

  iterator begin() { return entries_.begin(); }
  iterator end() { return entries_.end(); }
  const_iterator begin() const { return entries_.begin(); }
  const_iterator end() const { return entries_.end(); }
  bool empty() const { return entries_.empty(); }
  size_t size() const { return entries_.size(); }

  iterator find(KeyView key) { return begin() + index_of(key); }
  const_iterator find(KeyView key) const { return begin() + index_of(key); }
  bool contains(KeyView key) const { return index_of(key) != size(); }

  // Null if there is no such key.
  V* get(KeyView key) { return const_cast<V*>(std::as_const(*this).get(key)); }
  const V* get(KeyView key) const {
    const auto found = find(key);
    return found == end() ? nullptr : &found->second;
  }

  V& at(KeyView key) { return const_cast<V&>(std::as_const(*this).at(key)); }
  const V& at(KeyView key) const {
    const V* value = get(key);
    INVARIANT(value != nullptr, "the map has the key given to at()");
    return *value;
  }

  V& operator[](KeyView key) { return try_emplace(key).first->second; }

  // Leaves an existing entry as it is; the flag says whether the entry is new.
  template <typename... Args>
  std::pair<iterator, bool> try_emplace(KeyView key, Args&&... args) {
    const auto place = begin() + lower_index(key);
    if (place != end() && place->first == key) return {place, false};
    return {entries_.insert(place, value_type(K(key), V(std::forward<Args>(args)...))), true};
  }
  std::pair<iterator, bool> emplace(KeyView key, V value) {
    return try_emplace(key, std::move(value));
  }
  std::pair<iterator, bool> insert_or_assign(KeyView key, V value) {
    const auto placed = try_emplace(key);
    placed.first->second = std::move(value);
    return placed;
  }

  iterator erase(const_iterator entry) { return entries_.erase(entry); }
  size_t erase(KeyView key) {
    const auto found = find(key);
    if (found == end()) return 0;
    entries_.erase(found);
    return 1;
  }
  template <typename Predicate>
  friend size_t erase_if(Map& map, Predicate predicate) {
    return std::erase_if(map.entries_, predicate);
  }

  void clear() { entries_.clear(); }
  void reserve(size_t count) { entries_.reserve(count); }

  // Not defaulted: that would need all of `V` here, and a value may hold a map of values.
  bool operator==(const Map& other) const { return entries_ == other.entries_; }

 private:
  friend runtime::MapAccess;

  size_t lower_index(KeyView key) const {
    const auto before = [key](const value_type& entry) { return entry.first < key; };
    if (empty() || before(entries_.back())) return size();
    return std::partition_point(begin(), end(), before) - begin();
  }

  size_t index_of(KeyView key) const {
    const size_t index = lower_index(key);
    return index != size() && entries_[index].first == key ? index : size();
  }

  // Orders pointers, so that each entry moves once however large it is.
  void sort() {
    const auto disordered = [](const auto& a, const auto& b) { return a.first >= b.first; };
    if (std::adjacent_find(begin(), end(), disordered) == end()) return;
    std::vector<value_type*> order;
    order.reserve(size());
    for (value_type& entry : entries_) order.push_back(&entry);
    std::sort(order.begin(), order.end(), [](const value_type* a, const value_type* b) {
      const auto by_key = a->first <=> b->first;
      return by_key != 0 ? by_key < 0 : a > b;
    });
    const auto same_key = [](const auto* a, const auto* b) { return a->first == b->first; };
    order.erase(std::unique(order.begin(), order.end(), same_key), order.end());
    std::vector<value_type> sorted;
    sorted.reserve(order.size());
    for (value_type* entry : order) sorted.push_back(std::move(*entry));
    entries_ = std::move(sorted);
  }

  std::vector<value_type> entries_;
};

}  // namespace kelbrant::wire
