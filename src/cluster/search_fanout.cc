#include "cluster/search_fanout.h"

#include <algorithm>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/log.h"
#include "exec/search/adjustments.h"
#include "exec/search/legs.h"
#include "exec/search/pipeline.h"
#include "exec/search/rerankers.h"
#include "exec/search/router.h"
#include "graph/names.h"
#include "index/text/scorer.h"
#include "settings/catalog.h"
#include "storage/uuid.h"

namespace kelbrant::cluster {

using exec::ExecContext;
using exec::SearchOptions;
using exec::search::Candidate;
using exec::search::GlobalBm25;
using exec::search::Leg;
using exec::search::RankedResult;
using exec::search::ResultKind;
using exec::search::SearchContext;
using exec::search::SearchOutcome;
using storage::Uuid16;

namespace {

// Of each element, the place of the shard whose copy counts.
using Owners = std::unordered_map<Uuid16, size_t>;

// Empty if the element names no group.
Result<std::string> group_of(ExecContext& view, const Candidate& candidate) {
  const auto group = [](const auto& element) { return element ? element->record.group_id : ""; };
  if (candidate.kind == ResultKind::kEdge) return group(TRY(view.load_edge(candidate.uuid)));
  return group(TRY(view.load_node(candidate.uuid)));
}

// An element may lie on several shards: an edge between two shards has a mirror, which names no
// group, and a script may have stored a node away from its group. The copy that lies with its group
// counts.
Result<Owners> find_owners(Engines engines, std::vector<SearchContext>& shards,
                           const std::vector<std::vector<Leg>>& legs) {
  Owners owners;
  std::unordered_set<Uuid16> mirrored;
  std::unordered_set<Uuid16> conflicting;
  for (size_t shard = 0; shard < shards.size(); ++shard) {
    for (const Leg& leg : legs[shard]) {
      for (const Candidate& candidate : leg.candidates) {
        const auto [owner, is_new] = owners.try_emplace(candidate.uuid, shard);
        if (is_new || owner->second == shard) continue;
        const std::string group = TRY(group_of(shards[shard].view, candidate));
        const bool has_mirror =
            candidate.kind == ResultKind::kEdge &&
            (group.empty() || TRY(group_of(shards[owner->second].view, candidate)).empty());
        (has_mirror ? mirrored : conflicting).insert(candidate.uuid);
        if (!group.empty() && engines[shard]->owns(group)) owner->second = shard;
      }
    }
  }
  if (!mirrored.empty() || !conflicting.empty()) {
    log_line(
        "search invariant: dropped copies of {} conflicting UUIDs and deduplicated {} expected "
        "cross-shard edge mirrors",
        conflicting.size(), mirrored.size());
  }
  return owners;
}

// Joins each retriever's legs of all shards into one, with one copy of each element.
std::vector<Leg> merge_legs(std::vector<std::vector<Leg>> shards, const Owners& owners,
                            uint64_t limit) {
  std::vector<Leg> merged;
  for (size_t shard = 0; shard < shards.size(); ++shard) {
    for (size_t i = 0; i < shards[shard].size(); ++i) {
      Leg& leg = shards[shard][i];
      if (i == merged.size()) merged.push_back({std::move(leg.label), {}});
      for (const Candidate& candidate : leg.candidates) {
        if (owners.at(candidate.uuid) == shard) merged[i].candidates.push_back(candidate);
      }
    }
  }
  for (Leg& leg : merged) {
    std::ranges::sort(leg.candidates, exec::search::ranks_before);
    if (leg.candidates.size() > limit) leg.candidates.resize(limit);
  }
  return merged;
}

}  // namespace

Result<SearchOutcome> SearchFanout::search(Engines shards, const pb::SearchRequest& request,
                                           const SearchOptions& options) {
  SearchOutcome outcome;
  for (HydratedResult& hit : TRY(search_hydrated(shards, request, options))) {
    outcome.results.push_back(std::move(hit.result));
  }
  outcome.intent = exec::search::plan_route(request).intent;
  outcome.profile_used = exec::search::resolve_profile(request.traversal_profile)->name;
  return outcome;
}

Result<std::vector<HydratedResult>> SearchFanout::search_hydrated(Engines engines,
                                                                  const pb::SearchRequest& request,
                                                                  const SearchOptions& options,
                                                                  uint64_t leg_limit) {
  std::vector<HydratedResult> hits;
  if (engines.empty()) return hits;
  SearchOptions as_it_is = options;
  as_it_is.consistency = exec::ReadConsistency::as_it_is();
  Contexts shards;
  shards.reserve(engines.size());
  for (const auto& engine : engines) {
    shards.push_back(TRY(engine->begin_search(request, as_it_is)));
    shards.back().share(shards.front());
  }
  const Statistics statistics = TRY(exchange(shards, request, options));
  std::vector<std::vector<Leg>> legs;
  const auto run_legs = [&]() -> Result<> {
    legs.clear();
    for (SearchContext& shard : shards) {
      legs.push_back(TRY(exec::search::run_legs(shard, request, statistics.get(), leg_limit)));
    }
    return {};
  };
  TRY(run_legs());
  if (std::ranges::none_of(legs, exec::search::has_fact)) {
    bool shows_more = false;
    for (SearchContext& shard : shards) shows_more |= shard.ignore_question_time();
    if (shows_more) TRY(run_legs());
  }
  const Owners owners = TRY(find_owners(engines, shards, legs));
  const std::vector<Leg> merged = merge_legs(std::move(legs), owners, leg_limit);
  const auto home_of = [&](const Candidate& candidate) -> SearchContext& {
    return shards[owners.at(candidate.uuid)];
  };
  std::vector<RankedResult> ranked =
      TRY(exec::search::rerank(shards.front(), request.recipe->reranker, merged, request.query, {},
                               request.limit, home_of))
          .results;
  if (request.limit > 0 && ranked.size() > request.limit) ranked.resize(request.limit);

  for (RankedResult& result : ranked) {
    SearchContext& home = home_of(result);
    HydratedResult hit{.shard = home.view.shard};
    if (result.kind == ResultKind::kEdge) {
      hit.edge = TRY(home.view.load_edge(result.uuid));
    } else {
      hit.node = TRY(home.view.load_node(result.uuid));
    }
    if (!hit.edge && !hit.node) continue;
    const uint16_t procedure = home.view.store.names().label_id(graph::labels::kProcedure);
    hit.is_procedure = hit.node && graph::has_label(hit.node->record, procedure);
    TRY(exec::search::apply_premise_guard(home, std::span(&result, 1)));
    hit.result = exec::search::to_wire(std::move(result));
    hits.push_back(std::move(hit));
  }
  return hits;
}

Result<SearchFanout::Statistics> SearchFanout::exchange(Contexts& shards,
                                                        const pb::SearchRequest& request,
                                                        const SearchOptions& options) {
  if (shards.size() < 2) return nullptr;
  auto [fields, terms] = exec::search::bm25_fields_and_terms(request);
  if (fields.empty()) return nullptr;

  constexpr std::chrono::milliseconds kLifetime(settings::constant("search.bm25_cache_ttl_ms"));
  const Instant now = std::chrono::steady_clock::now();
  std::vector<uint32_t> ids;
  for (const SearchContext& shard : shards) ids.push_back(shard.view.shard);
  std::ranges::sort(ids);
  const Question question(std::move(ids), fields, terms, options.scope);
  {
    const MutexLock lock(mutex_);
    const auto known = answers_.find(question);
    if (known != answers_.end() && now - known->second.asked_at < kLifetime) {
      return known->second.statistics;
    }
  }

  GlobalBm25 all;
  for (const uint8_t field : fields) {
    auto& [doc_count, doc_freqs, avg_doc_len] = all[field];
    uint64_t length = 0;
    for (SearchContext& shard : shards) {
      const auto part = TRY(index::filtered_corpus_contribution(*shard.view.text_index, field,
                                                                terms, shard.view.scope.filter()));
      doc_count += part.corpus.doc_count;
      length += part.corpus.total_len;
      for (const auto& [term, count] : part.dfs) doc_freqs[term] += count;
    }
    if (doc_count > 0) avg_doc_len = static_cast<float>(length) / static_cast<float>(doc_count);
  }
  auto statistics = std::make_shared<const GlobalBm25>(std::move(all));
  const MutexLock lock(mutex_);
  std::erase_if(answers_,
                [&](const auto& entry) { return now - entry.second.asked_at >= kLifetime; });
  answers_.insert_or_assign(question, Answer{now, statistics});
  return statistics;
}

}  // namespace kelbrant::cluster
