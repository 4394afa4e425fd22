#include "exec/search/pipeline.h"

#include <algorithm>
#include <span>
#include <string>
#include <tuple>

#include <fmt/core.h>

#include "base/text/text.h"
#include "exec/search/adjustments.h"
#include "exec/search/clues.h"
#include "exec/search/organizer.h"
#include "exec/search/reach.h"
#include "exec/search/rerankers.h"
#include "exec/search/router.h"
#include "graph/episode.h"
#include "graph/text/fields.h"
#include "index/text/query.h"
#include "storage/uuid.h"

namespace kelbrant::exec::search {
namespace {

std::string_view first_group(const pb::SearchRequest& request) {
  return request.group_ids.empty() ? std::string_view() : request.group_ids.front();
}

Result<> check_recipe(const pb::SearchRequest& request) {
  if (!request.recipe) return fail(invalid_recipe("a recipe is required"));
  if (request.recipe->retrievers.empty()) {
    return fail(invalid_recipe("a recipe must name at least one retriever"));
  }
  return {};
}

Result<const TraversalProfile*> profile_of(const pb::SearchRequest& request) {
  if (const auto* profile = resolve_profile(request.traversal_profile)) return profile;
  return fail(invalid_recipe(fmt::format("unknown traversal profile {} (built-ins: {})",
                                         quoted_text(request.traversal_profile), profile_names())));
}

// For questions about connections, adds a PageRank leg with the seeds of the recipe's BFS leg.
Result<> add_ppr_leg(SearchContext& context, const pb::SearchRequest& request,
                     pb::QueryIntent intent, std::vector<Leg>& legs) {
  using Kind = pb::RetrieverKind;
  if (intent != pb::QueryIntent::kMultiHop && intent != pb::QueryIntent::kCommunity) return {};
  if (!context.collaborators.tuning.ppr.enabled) return {};
  const auto& retrievers = request.recipe->retrievers;
  const auto walk = std::ranges::find(retrievers, Kind::kBfs, &pb::Retriever::kind);
  const auto ranks = std::ranges::find(retrievers, Kind::kPpr, &pb::Retriever::kind);
  if (walk == retrievers.end() || ranks != retrievers.end()) return {};
  const pb::Retriever ppr{.kind = Kind::kPpr,
                          .vkind = walk->vkind,
                          .seed_uuids = walk->seed_uuids,
                          .emit_incident_edges = walk->emit_incident_edges};
  legs.push_back(TRY(run_leg(context, ppr, {.query = request.query})));
  return {};
}

// --- What surrounds a result ---

constexpr size_t kMostNeighbors = 32;

// What surrounds a result, without the nodes that no search would find. These still lead to others.
struct Neighbor {
  uint32_t hop;
  Uuid16 uuid;
  ResultKind kind;

  auto operator<=>(const Neighbor&) const = default;
};

Result<> walk_context(SearchContext& context, std::span<const Uuid16> from, uint32_t depth,
                      uint32_t hops_before, std::vector<Neighbor>& neighbors) {
  if (neighbors.size() >= kMostNeighbors) return {};
  const size_t missing = kMostNeighbors - neighbors.size();
  for (const Reached& reached : TRY(bfs_reach(context, from, depth, missing))) {
    if (!TRY(context.node(reached.node))->is_answer) continue;
    neighbors.push_back({reached.hop + hops_before, reached.node, ResultKind::kNode});
  }
  return {};
}

Result<std::vector<Neighbor>> neighbors_of_edge(SearchContext& context, const Uuid16& uuid,
                                                uint32_t depth) {
  std::vector<Neighbor> neighbors;
  const EdgeRef edge = TRY(context.view.load_edge(uuid));
  if (!edge) return neighbors;
  std::vector<Uuid16> ends;
  std::vector<Candidate> nodes;
  for (const Bytes& stored : {edge->record.src, edge->record.dst}) {
    const auto end = Uuid16::from_bytes(stored);
    if (!end || std::ranges::find(ends, *end) != ends.end()) continue;
    const NodeFields* const node = TRY(context.node(*end));
    if (!node) continue;
    ends.push_back(*end);
    nodes.push_back({ResultKind::kNode, *end, 0});
    if (node->is_answer) neighbors.push_back({1, *end, ResultKind::kNode});
  }
  for (const Candidate& fact : TRY(emit_incident_edges(context, nodes, kMostNeighbors))) {
    if (fact.uuid != uuid) neighbors.push_back({1, fact.uuid, ResultKind::kEdge});
  }
  if (depth > 1) TRY(walk_context(context, ends, depth - 1, 1, neighbors));
  return neighbors;
}

Result<std::vector<pb::ContextNeighbor>> context_of(SearchContext& context,
                                                    const RankedResult& result, uint32_t depth) {
  std::vector<Neighbor> neighbors;
  if (result.kind == ResultKind::kEdge) {
    neighbors = TRY(neighbors_of_edge(context, result.uuid, depth));
  } else {
    TRY(walk_context(context, std::span(&result.uuid, 1), depth, 0, neighbors));
  }
  std::ranges::sort(neighbors);
  neighbors.resize(std::min(neighbors.size(), kMostNeighbors));
  std::vector<pb::ContextNeighbor> shown;
  shown.reserve(neighbors.size());
  for (const auto& [hop, uuid, kind] : neighbors) {
    shown.push_back({storage::uuid_text(uuid), hop, kind});
  }
  return shown;
}

}  // namespace

graph::ReadMode request_read_mode(const pb::SearchRequest& request,
                                  std::optional<int64_t> latest_us, int64_t now_us) {
  const pb::Filters filters = request.filters.value_or(pb::Filters());
  return graph::ReadMode::resolve(filters.as_of_us, latest_us, filters.tx_at_us, now_us);
}

Result<std::vector<Leg>> run_legs(SearchContext& context, const pb::SearchRequest& request,
                                  const GlobalBm25* global, uint64_t limit) {
  TRY(check_recipe(request));
  const TraversalProfile* profile = TRY(profile_of(request));
  context.explain = request.recipe->explain;
  context.profile.reset();
  if (profile != resolve_profile("")) context.profile.emplace(*profile, context.view.store.names());

  LegRequest leg{
      .query = request.query, .limit = limit, .global = global, .group_id = first_group(request)};
  if (!request.session_id.empty()) {
    leg.session = graph::session_uuid_from_id(leg.group_id, request.session_id);
  }
  std::vector<Leg> legs;
  for (const pb::Retriever& retriever : request.recipe->retrievers) {
    legs.push_back(TRY(run_leg(context, retriever, leg)));
  }
  return legs;
}

Result<SearchOutcome> run_search(SearchContext& context, const pb::SearchRequest& request) {
  std::vector<Leg> legs = TRY(run_legs(context, request));
  if (!has_fact(legs) && context.ignore_question_time()) legs = TRY(run_legs(context, request));
  const pb::SearchRecipe& recipe = *request.recipe;

  const RoutePlan plan = plan_route(request);
  const std::string_view group_id = first_group(request);
  TRY(apply_clue_expansion(context, recipe, request.query, group_id, plan.intent, legs));
  TRY(add_ppr_leg(context, request, plan.intent, legs));
  if (recipe.organize) {
    TRY(apply_organize(context, *recipe.organize, legs));
  } else if (plan.organizer) {
    TRY(apply_organize(context, {.kind = pb::OrganizerKind::kFlowPrune}, legs));
  }

  Ranking ranking =
      TRY(rerank(context, recipe.reranker, legs, request.query, group_id, request.limit));
  std::vector<RankedResult>& results = ranking.results;
  TRY(apply_maturation(context, results));
  TRY(apply_salience(context, results, request.limit));
  // After the cut, since it changes no order.
  TRY(apply_premise_guard(context, results));

  SearchOutcome outcome{.profile_used = resolve_profile(request.traversal_profile)->name,
                        .intent = plan.intent,
                        .fusion_components = std::move(ranking.fusion_components)};
  constexpr uint32_t kMostHops = 3;
  const uint32_t depth = std::min(recipe.context_depth, kMostHops);
  outcome.results.reserve(results.size());
  for (RankedResult& result : results) {
    std::vector<pb::ContextNeighbor> around;
    if (depth > 0) around = TRY(context_of(context, result, depth));
    outcome.results.push_back(to_wire(std::move(result)));
    outcome.results.back().context = std::move(around);
  }
  return outcome;
}

bool has_fact(std::span<const Leg> legs) {
  return std::ranges::any_of(legs, [](const Leg& leg) {
    return std::ranges::count(leg.candidates, ResultKind::kEdge, &Candidate::kind) > 0;
  });
}

pb::ScoredResult to_wire(RankedResult result) {
  pb::ScoredResult shown{.uuid = storage::uuid_text(result.uuid),
                         .kind = result.kind,
                         .score = result.score,
                         .components = std::move(result.components),
                         .stale_flag = result.is_stale};
  // Clients expect leading results to score a million higher.
  if (result.leads) shown.score += 1'000'000;
  if (!result.conflict_ref.empty()) shown.conflict_ref = std::move(result.conflict_ref);
  return shown;
}

Bm25Terms bm25_fields_and_terms(const pb::SearchRequest& request) {
  Bm25Terms found;
  if (!request.recipe) return found;
  for (const pb::Retriever& retriever : request.recipe->retrievers) {
    if (retriever.kind != pb::RetrieverKind::kBm25) continue;
    const auto& names = graph::fields::kNames;
    const auto* const name = std::ranges::find(names, retriever.index);
    const auto field = static_cast<uint8_t>(name - names.begin());
    if (name == names.end() || std::ranges::find(found.fields, field) != found.fields.end()) {
      continue;
    }
    found.fields.push_back(field);
  }
  if (found.fields.empty()) return found;
  const auto query = index::Query::parse(request.query);
  if (query) found.terms = query->terms();
  return found;
}

}  // namespace kelbrant::exec::search
