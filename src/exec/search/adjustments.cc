#include "exec/search/adjustments.h"

#include <algorithm>
#include <cmath>

#include "graph/attributes.h"
#include "graph/conflicts.h"
#include "graph/learning/access.h"
#include "storage/uuid.h"

namespace kelbrant::exec::search {
namespace {

bool is_inferred(pb::SourceClass source) {
  return source == pb::SourceClass::kInferred || source == pb::SourceClass::kSynthetic;
}

// From almost 0 for what is new to almost 1 after a week; a half at three and a half days.
float maturity(int64_t created_at_us, int64_t now_us) {
  constexpr double kDayUs = 86'400'000'000;
  const double age = std::max(0.0, static_cast<double>(now_us) - created_at_us);
  return static_cast<float>(1 / (1 + std::exp((age - 3.5 * kDayUs) / -kDayUs)));
}

}  // namespace

Result<> apply_maturation(SearchContext& context, std::vector<RankedResult>& results) {
  const int64_t now = context.now_us();
  for (RankedResult& result : results) {
    float factor = 1;
    if (result.kind == ResultKind::kEdge) {
      const EdgeFields* edge = TRY(context.edge(result.uuid));
      if (edge && is_inferred(edge->source_class)) factor = maturity(edge->t_created_us, now);
    } else {
      const NodeFields* node = TRY(context.node(result.uuid));
      if (node && is_inferred(node->source_class)) factor = maturity(node->created_at_us, now);
    }
    if (factor == 1) continue;
    // A model may give negative scores, and a smaller one is worse.
    result.score = result.score < 0 ? result.score / factor : result.score * factor;
    if (context.explain) result.components.push_back({"maturation", factor});
  }
  sort_results(results);
  return {};
}

Result<> apply_salience(SearchContext& context, std::vector<RankedResult>& results,
                        uint32_t limit) {
  // Use lifts a score by a twentieth at most, so results far below the last place are dropped
  // before their statistics are read.
  if (limit > 0 && results.size() > limit) {
    const RankedResult& last = results[limit - 1];
    const auto is_hopeless = [&](const RankedResult& result) {
      const float most = result.score + graph::Salience::kMost / 10 * std::abs(result.score);
      return result.leads != last.leads || most < last.score;
    };
    results.erase(std::find_if(results.begin() + limit, results.end(), is_hopeless), results.end());
  }
  for (RankedResult& result : results) {
    const graph::Salience salience = TRY(context.salience(result));
    if (!(salience.total > 0)) continue;
    // In proportion, since every reranker has a scale of its own.
    const float tenth = std::abs(result.score) / 10;
    result.score += salience.total * tenth;
    if (!context.explain) continue;
    result.components.push_back({"salience", salience.total * tenth});
    result.components.push_back({"salience:recency", salience.recency * tenth});
    result.components.push_back({"salience:frequency", salience.frequency * tenth});
  }
  sort_results(results);
  if (limit > 0 && results.size() > limit) results.resize(limit);
  return {};
}

Result<> apply_premise_guard(SearchContext& context, std::span<RankedResult> results) {
  const int64_t now = context.now_us();
  for (RankedResult& result : results) {
    if (result.kind != ResultKind::kEdge) continue;
    const EdgeFields* edge = TRY(context.edge(result.uuid));
    if (!edge) continue;
    result.is_stale = has_ended(*edge, now);
    if (!edge->has_conflict) continue;
    const EdgeRef record = TRY(context.view.load_edge(result.uuid));
    if (!record) continue;
    const std::string* const ref = graph::text_at(record->record.attributes, graph::kConflictRef);
    const auto uuid = ref ? storage::parse_uuid(*ref) : std::nullopt;
    const NodeRef conflict = uuid ? TRY(context.view.load_node(*uuid)) : nullptr;
    if (!conflict) continue;
    ExecContext& view = context.view;
    const auto disputed = TRY(graph::disputed_facts(view.at(), view.scope, conflict->record, now));
    if (!disputed.empty()) result.conflict_ref = *ref;
  }
  return {};
}

}  // namespace kelbrant::exec::search
