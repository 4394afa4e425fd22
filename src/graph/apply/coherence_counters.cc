#include "graph/apply/coherence_counters.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "graph/apply/new_names.h"
#include "graph/attributes.h"
#include "graph/builtins/names.h"
#include "graph/learning/coherence.h"
#include "storage/pvalue.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

Result<> put_coherence_counters(ApplyContext& ctx, std::string_view group_id,
                                const pb::CoherenceCounters& counters) {
  return ctx.txn.put(ctx.store[Cf::kCoherence],
                     keys::coherence_key(ctx.shard, storage::group_digest(group_id)),
                     wire::encode(counters));
}

std::optional<double> confidence_of(const pb::NodeRecord& node) {
  const pb::PValue* attribute = node.attributes.get("confidence");
  if (!attribute) return std::nullopt;
  const auto value = storage::from_pvalue(*attribute);
  if (!value) return std::nullopt;
  if (const int64_t* integer = value->get_if<int64_t>()) return static_cast<double>(*integer);
  const double* number = value->get_if<double>();
  return number && std::isfinite(*number) ? std::optional(*number) : std::nullopt;
}

// Updates a running mean and the sum of squared deviations (Welford). The result must be the same
// on all replicas, so every operation is rounded on its own.
void add_confidence(pb::CoherenceCounters& counters, double sample) {
  const uint64_t n = counters.conf_n + 1;
  const double deviation = sample - counters.conf_mean;
  const double mean = counters.conf_mean + deviation / static_cast<double>(n);
  const double squares = counters.conf_m2 + deviation * (sample - mean);
  // Skips a confidence so large that the sums would stay infinite for good.
  if (!std::isfinite(mean) || !std::isfinite(squares)) return;
  counters.conf_mean = mean;
  counters.conf_m2 = squares;
  counters.conf_n = n;
}

}  // namespace

Result<> coherence_on_node_create(ApplyContext& ctx, const pb::NodeRecord& node) {
  if (node.group_id.empty()) return {};
  auto counters = TRY(get_coherence_counters(ctx, node.group_id));
  ++counters.node_count;
  ++counters.orphan_count;
  if (node.attributes.get(kDisputedFacts)) ++counters.contradiction_count;
  if (const auto sample = confidence_of(node)) add_confidence(counters, *sample);
  return put_coherence_counters(ctx, node.group_id, counters);
}

Result<> coherence_on_edge_create(ApplyContext& ctx, const pb::EdgeRecord& edge,
                                  int newly_connected) {
  if (edge.group_id.empty()) return {};
  const bool is_refinement = edge.etype == etype_id(ctx, etypes::kRefines);
  const uint64_t connected = is_refinement ? 0 : newly_connected;
  auto counters = TRY(get_coherence_counters(ctx, edge.group_id));
  if (is_refinement) ++counters.duplication_count;
  counters.orphan_count -= std::min(counters.orphan_count, connected);
  if (edge.attributes.get(kConflictRef)) ++counters.contradiction_count;
  return put_coherence_counters(ctx, edge.group_id, counters);
}

}  // namespace kelbrant::graph
