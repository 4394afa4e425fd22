// The order of ORDER BY: numbers by value, NaN, strings by their bytes, false, true, values of any
// other kind, which are all equivalent, and null.
//
// A cancelled sort ends early by calling all rows equal. std::sort would not bear such a change;
// `merge_sort` takes any comparison.

#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <utility>
#include <vector>

#include "exec/value.h"

namespace kelbrant::exec {

std::weak_ordering cmp_key(const RuntimeValue& a, const RuntimeValue& b, bool descending);

// Merges the sorted run [middle, end) into the sorted run [begin, middle). `before(b, a)` says that
// b, which came later, has to go first.
template <typename T, typename Before>
void merge_runs(std::vector<T>& items, size_t begin, size_t middle, size_t end, Before& before,
                std::vector<T>& buffer) {
  buffer.assign(std::make_move_iterator(items.begin() + begin),
                std::make_move_iterator(items.begin() + middle));
  size_t out = begin;
  size_t later = middle;
  for (T& earlier : buffer) {
    while (later < end && before(items[later], earlier)) {
      items[out++] = std::move(items[later++]);
    }
    items[out++] = std::move(earlier);
  }
}

// Stable.
template <typename T, typename Before>
void merge_sort(std::vector<T>& items, size_t begin, Before before) {
  std::vector<T> buffer;
  for (size_t width = 1; width < items.size() - begin; width *= 2) {
    for (size_t i = begin; i + width < items.size(); i += 2 * width) {
      merge_runs(items, i, i + width, std::min(i + 2 * width, items.size()), before, buffer);
    }
  }
}

}  // namespace kelbrant::exec
