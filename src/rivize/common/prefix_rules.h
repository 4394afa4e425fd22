// How the rules of a column family (compression, partition, tier) are matched against a key.

#pragma once

#include <vector>

#include "base/bytes.h"

namespace kelbrant::rivize {

// The rule with the longest prefix of the key, the later of two equally long; null if none matches.
template <typename Rule>
const Rule* matching_rule(const std::vector<Rule>& rules, ByteView key) {
  const Rule* best = nullptr;
  for (const Rule& rule : rules) {
    if (key.starts_with(rule.prefix) && (!best || rule.prefix.size() >= best->prefix.size())) {
      best = &rule;
    }
  }
  return best;
}

}  // namespace kelbrant::rivize
