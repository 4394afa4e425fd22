#include "exec/search/legs.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <limits>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "base/text/text.h"
#include "exec/search/ppr.h"
#include "exec/search/reach.h"
#include "graph/builtins/vector_kinds.h"
#include "graph/learning/transitions.h"
#include "graph/records.h"
#include "graph/text/fields.h"
#include "index/text/scorer.h"
#include "settings/catalog.h"
#include "storage/uuid.h"

namespace kelbrant::exec::search {
namespace {

namespace fields = graph::fields;

// A filter for the hits of a vector search, which cannot pass on errors. After the first error it
// admits nothing; the caller returns `outcome()` in place of the hits.
template <typename Ask>
class Admission {
 public:
  explicit Admission(Ask ask) : ask_(std::move(ask)) {}

  bool operator()(const Uuid16& element) {
    if (!outcome_) return false;
    Result<bool> answer = ask_(element);
    if (answer) return *answer;
    outcome_ = fail(std::move(answer).error());
    return false;
  }

  const Result<>& outcome() const { return outcome_; }

 private:
  Ask ask_;
  Result<> outcome_;
};

Result<bool> admits_edge(SearchContext& context, const Uuid16& uuid) {
  const EdgeFields* edge = TRY(context.edge(uuid));
  return edge && context.is_answer(*edge);
}

Result<Leg> bm25_leg(SearchContext& context, const pb::Retriever& retriever,
                     const LegRequest& request) {
  const auto* const name = std::ranges::find(fields::kNames, retriever.index);
  if (name == fields::kNames.end()) {
    return fail(invalid_recipe(
        fmt::format("BM25 retriever names an unknown fulltext index '{}'", retriever.index)));
  }
  const auto field = static_cast<uint8_t>(name - fields::kNames.begin());
  Leg leg{"bm25:" + retriever.index, {}};
  const auto query = index::Query::parse(request.query);
  if (!query) return leg;
  if (!context.view.text_index) {
    return fail(unsupported("BM25 retriever has no text index"));
  }

  // A word such as "episode_content:river" can find an episode or a fact in a search for entities,
  // and the other way round.
  const auto is_fact = [](const index::TextHit& hit) {
    return hit.kind == storage::ElementKind::kEdge;
  };
  const auto admit = [&](const index::TextHit& hit) -> Result<bool> {
    if (is_fact(hit)) return admits_edge(context, hit.element);
    const NodeFields* node = TRY(context.node(hit.element));
    return node && node->is_answer && (node->is_episode || field != fields::kEpisodeContent);
  };
  index::TextSearch search{.field = field,
                           .query = *query,
                           .filter = context.view.scope.filter(),
                           .limit = request.limit,
                           .admission = admit,
                           .stop = context.view.stop};
  std::optional<index::Bm25GlobalStats> global;
  if (request.global) {
    if (const auto stats = request.global->find(field); stats != request.global->end()) {
      const GlobalFieldStats& all = stats->second;
      search.global = &global.emplace(all.doc_freqs, all.doc_count, all.avg_doc_len);
    }
  }
  const auto hits = TRY(index::search(*context.view.text_index, search));
  leg.candidates.reserve(hits.size());
  for (const index::TextHit& hit : hits) {
    leg.candidates.push_back(
        {is_fact(hit) ? ResultKind::kEdge : ResultKind::kNode, hit.element, hit.score});
  }
  return leg;
}

// The query vector: the retriever's own, or else the embedding of the query's text.
Result<std::span<const float>> probe(SearchContext& context, const pb::Retriever& retriever,
                                     std::string_view query) {
  if (!retriever.query_vector.empty()) return retriever.query_vector;
  const std::string_view text = trim_white_space(query);
  if (text.empty()) {
    return fail(invalid_recipe(
        "the COSINE retriever needs a query_vector or a non-empty query_text to embed"));
  }
  const SearchInference* model = context.collaborators.inference;
  if (!model) {
    return fail(invalid_recipe(
        "the COSINE retriever needs an embedder backend to turn query_text into a vector"));
  }
  if (!model->can_embed()) {
    return fail(
        invalid_recipe("the COSINE retriever's resolved embedder profile "
                       "cannot embed (capabilities.embeddings=false)"));
  }
  const std::vector<float>& vector = *TRY(context.embed(text));
  if (vector.empty()) {
    return fail(invalid_recipe("the embedder returned an empty query vector"));
  }
  return vector;
}

Result<Leg> cosine_leg(SearchContext& context, const pb::Retriever& retriever,
                       const LegRequest& request) {
  const std::span<const float> vector = TRY(probe(context, retriever, request.query));
  if (retriever.vkind > std::numeric_limits<uint8_t>::max()) {
    return fail(invalid_recipe(fmt::format("vkind {} is out of range", retriever.vkind)));
  }
  if (retriever.vkind > graph::kFactVectors) {
    return fail(invalid_recipe(fmt::format(
        "vkind {} is not a defined vector kind (0 = node, 1 = edge)", retriever.vkind)));
  }
  const auto vector_kind = static_cast<uint8_t>(retriever.vkind);
  const bool finds_edges = vector_kind == graph::kFactVectors;
  if (!context.view.vector_indexes) {
    return fail(unsupported("cosine retriever has no HNSW registry"));
  }

  Leg leg{fmt::format("cosine:{}", vector_kind), {}};
  Admission admission([&](const Uuid16& element) -> Result<bool> {
    if (finds_edges) return admits_edge(context, element);
    const NodeFields* node = TRY(context.node(element));
    return node && node->is_answer;
  });
  const auto hits = context.view.vector_indexes->search_filtered_by(
      vector_kind, {.vector = vector, .k = request.limit}, context.view.scope.filter(), admission);
  TRY(admission.outcome());
  if (!hits) return fail(hits.error().within("hnsw search"));
  // The stored vectors have another length while they migrate to a new model.
  const auto other_length =
      hits->empty() ? context.view.vector_indexes->other_length(vector_kind, vector.size())
                    : std::nullopt;
  if (other_length) {
    static std::atomic<uint64_t> skipped = 0;
    if (std::has_single_bit(skipped.fetch_add(1, std::memory_order_relaxed) + 1)) {
      log_line(
          "cosine leg skipped for shard {} vkind {}: query dim {} != index dim {} "
          "(dimension migration in progress); search degraded to BM25/graph",
          context.view.shard, vector_kind, vector.size(), *other_length);
    }
    leg.label += ":degraded";
    return leg;
  }
  const ResultKind kind = finds_edges ? ResultKind::kEdge : ResultKind::kNode;
  leg.candidates.reserve(hits->size());
  for (const index::VectorHit& hit : *hits) {
    leg.candidates.push_back({kind, hit.uuid, hit.similarity});
  }
  return leg;
}

Result<Leg> bfs_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request) {
  std::vector<Uuid16> seeds;
  for (const std::string& text : retriever.seed_uuids) {
    const auto seed = storage::parse_uuid(text);
    if (!seed) {
      return fail(invalid_recipe(fmt::format("'{}' is not a valid uuid", text)));
    }
    seeds.push_back(*seed);
  }
  Leg leg{"bfs", {}};
  for (const Reached& reached : TRY(bfs_reach(context, seeds, retriever.depth))) {
    // Facts may also be about a node that is no answer itself.
    const NodeFields* node = TRY(context.node(reached.node));
    if (!retriever.emit_incident_edges && !(node && node->is_answer)) continue;
    const float score = 1 / static_cast<float>(reached.hop) + 0.001F * reached.weight;
    leg.candidates.push_back({ResultKind::kNode, reached.node, score});
  }
  std::ranges::sort(leg.candidates, ranks_before);
  if (retriever.emit_incident_edges) {
    leg.candidates = TRY(emit_incident_edges(context, leg.candidates, request.limit));
    leg.label = "bfs:edges";
  }
  return leg;
}

// What the element is, if it may be an answer at the time that the search looks at.
Result<std::optional<ResultKind>> kind_of_answer(SearchContext& context, const Uuid16& element) {
  if (const NodeFields* node = TRY(context.node(element))) {
    return node->is_answer ? std::optional(ResultKind::kNode) : std::nullopt;
  }
  if (TRY(admits_edge(context, element))) return ResultKind::kEdge;
  return std::nullopt;
}

// The elements that have most often followed the session's previous answers.
Result<Leg> pas_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request) {
  Leg leg{"pas", {}};
  if (!request.session) return leg;
  ExecContext& view = context.view;
  const auto manifest =
      TRY(graph::get_context_manifest(view.at(), request.group_id, *request.session));
  if (!manifest) return leg;

  std::vector<Uuid16> answers;
  for (const auto& entry : manifest->entries) {
    if (const auto uuid = Uuid16::from_bytes(entry.uuid)) answers.push_back(*uuid);
  }
  const std::unordered_set<Uuid16> known(answers.begin(), answers.end());
  std::unordered_map<Uuid16, uint64_t> totals;
  for (const Uuid16& answer : answers) {
    for (const auto& [target, count] : TRY(graph::p_trans_m_targets(view.at(), answer))) {
      if (!known.contains(target)) totals[target] += count;
    }
  }
  std::vector<std::pair<Uuid16, uint64_t>> targets(totals.begin(), totals.end());
  std::ranges::sort(targets, [](const auto& a, const auto& b) {
    return a.second != b.second ? a.second > b.second : a.first < b.first;
  });

  constexpr uint32_t kDefault = settings::constant("search.pas_default_injections");
  constexpr uint32_t kMost = settings::constant("search.pas_max_injections");
  const size_t most =
      retriever.max_injections == 0 ? kDefault : std::min(retriever.max_injections, kMost);
  for (const auto& [target, count] : targets) {
    if (leg.candidates.size() == most) break;
    const auto kind = TRY(kind_of_answer(context, target));
    if (kind) leg.candidates.push_back({*kind, target, static_cast<float>(count)});
  }
  return leg;
}

// What is known about the person that the group's memory is about.
Result<Leg> subject_leg(SearchContext& context, const LegRequest& request) {
  Leg leg{"subject", {}};
  if (request.group_id.empty()) return leg;
  const auto subject = TRY(graph::get_unique_entity(context.view.store, context.view.shard,
                                                    request.group_id, "the user"));
  if (!subject || !TRY(context.node(*subject))) return leg;
  const Candidate node{ResultKind::kNode, *subject, 1};
  leg.candidates = TRY(emit_incident_edges(context, std::span(&node, 1), request.limit));
  return leg;
}

Result<Leg> run(SearchContext& context, const pb::Retriever& retriever, const LegRequest& request) {
  switch (retriever.kind) {
    case pb::RetrieverKind::kBm25:
      return bm25_leg(context, retriever, request);
    case pb::RetrieverKind::kCosine:
      return cosine_leg(context, retriever, request);
    case pb::RetrieverKind::kBfs:
      return bfs_leg(context, retriever, request);
    case pb::RetrieverKind::kPas:
      return pas_leg(context, retriever, request);
    case pb::RetrieverKind::kPpr:
      return ppr_leg(context, retriever, request);
    case pb::RetrieverKind::kSubject:
      return subject_leg(context, request);
    case pb::RetrieverKind::kUnspecified:
      break;
  }
  return fail(invalid_recipe("a retriever must set a kind"));
}

}  // namespace

Result<Leg> run_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request) {
  TRY(context.view.check_wanted());
  Leg leg = TRY(run(context, retriever, request));
  // A recipe may have any number of legs. Each candidate also becomes a part of a result.
  constexpr uint64_t kBytesPerCandidate = 128;
  TRY(context.memory().take(sizeof(Leg) + leg.candidates.size() * kBytesPerCandidate));
  return leg;
}

}  // namespace kelbrant::exec::search
