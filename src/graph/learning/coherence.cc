#include "graph/learning/coherence.h"

#include <algorithm>
#include <cmath>

#include "graph/rows.h"

namespace kelbrant::graph {
namespace {

constexpr double kOrphanWeight = 0.3;
constexpr double kContradictionWeight = 0.3;
constexpr double kVarianceWeight = 0.2;
constexpr double kDuplicationWeight = 0.2;

double confidence_variance(const pb::CoherenceCounters& counters) {
  if (counters.conf_n < 2) return 0;
  const double variance = counters.conf_m2 / static_cast<double>(counters.conf_n);
  return variance > 0 && std::isfinite(variance) ? variance : 0;
}

double coherence_of(const pb::CoherenceCounters& counters) {
  const auto nodes = static_cast<double>(std::max<uint64_t>(counters.node_count, 1));
  const auto share = [&](uint64_t count) {
    return std::min(static_cast<double>(count) / nodes, 1.0);
  };
  const double variance = confidence_variance(counters);
  const double orphans = kOrphanWeight * share(counters.orphan_count);
  const double contradictions = kContradictionWeight * share(counters.contradiction_count);
  const double unevenness = kVarianceWeight * std::min(variance / (variance + 1), 1.0);
  const double duplicates = kDuplicationWeight * share(counters.duplication_count);
  // Scores are compared between nodes: the grouping of this sum is fixed.
  const double pressure = duplicates + ((orphans + contradictions) + unevenness);
  return std::clamp(1 - pressure, 0.0, 1.0);
}

}  // namespace

Result<pb::CoherenceCounters> get_coherence_counters(const ShardView& at,
                                                     std::string_view group_id) {
  const Key key = keys::coherence_key(at.shard, storage::group_digest(group_id));
  const auto counters =
      TRY(get_record<pb::CoherenceCounters>(at.txn, at.store[Cf::kCoherence], key));
  return counters.value_or(pb::CoherenceCounters());
}

Result<pb::CoherenceStats> group_coherence_stats(const Store& store, uint32_t shard,
                                                 std::string_view group_id) {
  rivize::Txn txn = store.begin();
  const pb::CoherenceCounters counters = TRY(get_coherence_counters({txn, store, shard}, group_id));
  return pb::CoherenceStats{.coherence = coherence_of(counters), .counters = counters};
}

}  // namespace kelbrant::graph
