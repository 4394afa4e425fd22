// The point in time from which a request looks at facts. The reads in src/graph/ return every edge,
// and their callers filter by this mode. A timestamp that an edge lacks never excludes it.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

namespace kelbrant::graph {

struct ReadMode {
  enum class Kind : uint8_t {
    kAll = 0,      // every stored edge, for audits
    kCurrent = 1,  // those neither expired nor invalidated at or before `at_us`, which is now
    kAsOf = 2,     // those that were true at `at_us`: t_valid <= at < t_invalid
    kTxAt = 3,     // those that the store knew at `at_us`: t_created <= at < t_expired
  };

  // From what a request asks for. `as_of_max` is the latest moment that the caller's policy lets it
  // see; it does not bound transaction time.
  static constexpr ReadMode resolve(std::optional<int64_t> as_of, std::optional<int64_t> as_of_max,
                                    std::optional<int64_t> tx_at, int64_t now_us) {
    if (tx_at) return {Kind::kTxAt, *tx_at};
    if (as_of) return {Kind::kAsOf, std::min(*as_of, as_of_max.value_or(*as_of))};
    if (as_of_max && *as_of_max < now_us) return {Kind::kAsOf, *as_of_max};
    return {Kind::kCurrent, now_us};
  }

  bool operator==(const ReadMode&) const = default;

  Kind kind = Kind::kAll;
  int64_t at_us = 0;
};

// Whether a fact has ended by then. What was forgotten may have no time from which it is not true.
template <typename Edge>
bool has_ended(const Edge& edge, int64_t at_us) {
  const auto reached = [&](const std::optional<int64_t>& time) { return time && *time <= at_us; };
  return reached(edge.t_expired_us) || reached(edge.t_invalid_us);
}

// Whether a fact was true then, as far as is known: also if it was forgotten since.
template <typename Edge>
bool was_true(const Edge& edge, int64_t at_us) {
  return (!edge.t_valid_us || *edge.t_valid_us <= at_us) &&
         (!edge.t_invalid_us || at_us < *edge.t_invalid_us);
}

}  // namespace kelbrant::graph
