#include "cluster/search_fanout.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>

#include "base/log.h"
#include "exec/search/adjustments.h"
#include "exec/search/legs.h"
#include "exec/search/pipeline.h"
#include "exec/search/rerankers.h"
#include "exec/search/router.h"
#include "index/text/scorer.h"
#include "storage/uuid.h"

namespace kelbrant::cluster {

using exec::EdgeRef;
using exec::EngineResult;
using exec::SearchOptions;
using exec::search::Candidate;
using exec::search::GlobalBm25;
using exec::search::Leg;
using exec::search::RankedResult;
using exec::search::Result;
using exec::search::ResultKind;
using exec::search::SearchContext;
using exec::search::SearchOutcome;
using storage::Uuid16;

namespace {

// --- Whose copy of an element counts ---

using Owners = std::unordered_map<Uuid16, size_t>;  // places among the shards

// An edge between two shards is stored on both: the original on the shard of its source, and a
// mirror on that of its destination. There the edge type has another number, and if the destination
// was merged into another entity, the mirror leads to that one.
bool is_mirror(const EdgeRef& original, const SearchContext& home, const EdgeRef& copy,
               const SearchContext& away) {
  if (original->record.dst_shard != away.view.shard) return false;
  const auto type = home.view.schema.etype_name(original->record.etype);
  if (!type || type != away.view.schema.etype_name(copy->record.etype)) return false;
  pb::EdgeRecord mirror = original->record;
  mirror.etype = copy->record.etype;
  mirror.dst = copy->record.dst;
  mirror.dst_shard.reset();
  mirror.routing_epoch.reset();
  mirror.group_id.clear();
  return mirror == copy->record;
}

// Of two shards that have an edge with this uuid, the one with the original. Nothing if the edges
// are not the same.
Result<std::optional<size_t>> home_of(std::vector<SearchContext>& shards, const Uuid16& edge,
                                      size_t a, size_t b) {
  const EdgeRef in_a = TRY(shards[a].view.load_edge(edge));
  const EdgeRef in_b = TRY(shards[b].view.load_edge(edge));
  if (!in_a || !in_b) return std::nullopt;
  if (is_mirror(in_a, shards[a], in_b, shards[b])) return a;
  if (is_mirror(in_b, shards[b], in_a, shards[a])) return b;
  return std::nullopt;
}

Result<Owners> find_owners(std::vector<SearchContext>& shards,
                           const std::vector<std::vector<Leg>>& legs) {
  struct Copy {
    size_t shard;
    ResultKind kind;
    bool operator==(const Copy&) const = default;
  };
  std::unordered_map<Uuid16, std::vector<Copy>> found;
  for (size_t shard = 0; shard < shards.size(); ++shard) {
    for (const Leg& leg : legs[shard]) {
      for (const Candidate& candidate : leg.candidates) {
        std::vector<Copy>& copies = found[candidate.uuid];
        const Copy copy{shard, candidate.kind};
        if (std::ranges::find(copies, copy) == copies.end()) copies.push_back(copy);
      }
    }
  }
  Owners owners;
  size_t conflicts = 0;
  size_t mirrors = 0;
  for (const auto& [uuid, copies] : found) {
    std::optional<size_t> owner;
    if (copies.size() == 1) {
      owner = copies[0].shard;
    } else if (copies.size() == 2 && copies[0].shard != copies[1].shard &&
               copies[0].kind == ResultKind::kEdge && copies[1].kind == ResultKind::kEdge) {
      owner = TRY(home_of(shards, uuid, copies[0].shard, copies[1].shard));
      if (owner) ++mirrors;
    }
    if (owner) {
      owners.emplace(uuid, *owner);
    } else {
      ++conflicts;
    }
  }
  if (conflicts + mirrors > 0) {
    log_line(
        "search invariant: dropped {} conflicting UUIDs and deduplicated {} expected cross-shard "
        "edge mirrors",
        conflicts, mirrors);
  }
  return owners;
}

// Joins each retriever's legs of all shards into one, without mirrors and conflicting copies.
std::vector<Leg> merge_legs(std::vector<std::vector<Leg>> shards, const Owners& owners,
                            uint64_t limit) {
  std::vector<Leg> merged;
  for (size_t shard = 0; shard < shards.size(); ++shard) {
    for (size_t i = 0; i < shards[shard].size(); ++i) {
      Leg& leg = shards[shard][i];
      if (i == merged.size()) merged.push_back({std::move(leg.label), {}});
      for (const Candidate& candidate : leg.candidates) {
        const auto owner = owners.find(candidate.uuid);
        if (owner != owners.end() && owner->second == shard) {
          merged[i].candidates.push_back(candidate);
        }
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

EngineResult<SearchOutcome> SearchFanout::search(Engines shards, const pb::SearchRequest& request,
                                                 const SearchOptions& options) {
  SearchOutcome outcome;
  for (HydratedResult& hit : TRY(search_hydrated(shards, request, options))) {
    outcome.results.push_back(std::move(hit.result));
  }
  outcome.intent = exec::search::plan_route(request).intent;
  outcome.profile_used = exec::search::resolve_profile(request.traversal_profile)->name;
  return outcome;
}

EngineResult<std::vector<HydratedResult>> SearchFanout::search_hydrated(
    Engines engines, const pb::SearchRequest& request, const SearchOptions& options,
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
  for (SearchContext& shard : shards) {
    legs.push_back(TRY(exec::search::run_legs(shard, request, statistics.get(), leg_limit)));
  }
  const Owners owners = TRY(find_owners(shards, legs));
  const std::vector<Leg> merged = merge_legs(std::move(legs), owners, leg_limit);
  const auto home_of = [&](const Candidate& candidate) -> SearchContext& {
    return shards[owners.at(candidate.uuid)];
  };
  std::vector<RankedResult> ranked =
      TRY(exec::search::rerank(shards.front(), request.recipe->reranker, merged, request.query, {},
                               home_of))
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

  constexpr auto kLifetime = std::chrono::seconds(1);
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
