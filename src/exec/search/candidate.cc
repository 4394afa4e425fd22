#include "exec/search/candidate.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace kelbrant::exec::search {

bool ranks_before(const Candidate& a, const Candidate& b) {
  if (a.score > b.score) return true;
  if (a.score < b.score) return false;
  if (std::isnan(a.score) != std::isnan(b.score)) return std::isnan(b.score);
  return a.uuid < b.uuid;
}

std::vector<Candidate> union_pool(std::span<const Leg> legs) {
  std::vector<Candidate> pool;
  std::unordered_map<Uuid16, size_t> places;
  for (const Leg& leg : legs) {
    for (const Candidate& candidate : leg.candidates) {
      const auto [place, is_new] = places.try_emplace(candidate.uuid, pool.size());
      if (is_new) {
        pool.push_back(candidate);
      } else if (float& best = pool[place->second].score;
                 candidate.score > best || std::isnan(best)) {
        best = candidate.score;
      }
    }
  }
  std::ranges::sort(pool, ranks_before);
  return pool;
}

void sort_results(std::vector<RankedResult>& results) {
  const auto is_before = [](const RankedResult& a, const RankedResult& b) {
    return a.leads != b.leads ? a.leads : ranks_before(a, b);
  };
  // Most adjustments change nothing.
  if (!std::ranges::is_sorted(results, is_before)) std::ranges::sort(results, is_before);
}

}  // namespace kelbrant::exec::search
