#include "exec/search/ppr.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <limits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "exec/search/reach.h"
#include "storage/uuid.h"

namespace kelbrant::exec::search {
namespace {

constexpr double kSmallest = std::numeric_limits<double>::min();

struct Seed {
  Uuid16 node;
  double weight;
};

Result<std::vector<Seed>> find_seeds(SearchContext& context, const pb::Retriever& retriever,
                                     const LegRequest& request) {
  std::vector<Seed> seeds;
  if (!retriever.seed_uuids.empty()) {
    for (const std::string& text : retriever.seed_uuids) {
      if (const auto seed = storage::parse_uuid(text)) seeds.push_back({*seed, 1});
    }
    return seeds;
  }
  const uint64_t most = std::clamp<uint64_t>(context.collaborators.tuning.ppr.seed_top_k, 1, 128);
  const auto similar = run_leg(context,
                               {.kind = pb::RetrieverKind::kCosine,
                                .vkind = retriever.vkind,
                                .query_vector = retriever.query_vector},
                               {.query = request.query, .limit = most});
  if (!similar) {
    // Nothing to embed, or no model to do it.
    if (similar.error().code() == Error::kInvalidArgument) return seeds;
    return fail(similar.error());
  }
  double sum = 0;
  for (const Candidate& candidate : similar->candidates) {
    seeds.push_back({candidate.uuid, candidate.score > 0 ? candidate.score : 0.0});
    sum += seeds.back().weight;
  }
  if (!(sum > 0)) return std::vector<Seed>();
  for (Seed& seed : seeds) seed.weight /= sum;
  return seeds;
}

// The part of the graph that a walk may reach. Nodes go by their places in `nodes`, where the seeds
// come first.
class WorkingGraph {
 public:
  struct Edge {
    uint32_t to;
    double weight;
  };

  static Result<WorkingGraph> grow(SearchContext& context, std::span<const Seed> seeds);

  size_t size() const { return nodes_.size(); }
  const Uuid16& node(size_t place) const { return nodes_[place]; }
  uint32_t place_of(const Uuid16& node) const { return places_.at(node); }
  std::span<const Edge> edges(size_t place) const {
    return std::span(edges_).subspan(starts_[place], starts_[place + 1] - starts_[place]);
  }

 private:
  struct Pair {
    uint32_t low;
    uint32_t high;
    double weight;
  };

  void connect(std::vector<Pair> pairs);

  std::vector<Uuid16> nodes_;
  std::unordered_map<Uuid16, uint32_t> places_;
  std::vector<Edge> edges_;  // of each node in turn
  std::vector<size_t> starts_;
};

Result<WorkingGraph> WorkingGraph::grow(SearchContext& context, std::span<const Seed> seeds) {
  const RetrievalTuning::Ppr& tuning = context.collaborators.tuning.ppr;
  const uint64_t most = std::clamp<uint64_t>(tuning.node_cap, 2, 1'000'000);
  const double alpha = tuning.hebbian_edge_alpha > 0 ? tuning.hebbian_edge_alpha : 0;

  WorkingGraph graph;
  const auto add = [&](const Uuid16& node) {
    const auto [place, is_new] = graph.places_.try_emplace(node, graph.nodes_.size());
    if (is_new) graph.nodes_.push_back(node);
    return place->second;
  };
  for (const Seed& seed : seeds) add(seed.node);

  std::vector<Pair> pairs;
  std::vector<std::pair<Uuid16, double>> neighbors;
  for (uint32_t from = 0; from < graph.nodes_.size(); ++from) {
    neighbors.clear();
    for (const Link& link : *TRY(context.links(graph.nodes_[from]))) {
      const auto boost = context.follow(link.fields);
      if (!boost) continue;
      neighbors.emplace_back(link.other, (1 + alpha * link.fields.hebbian_weight) * *boost);
    }
    // The last free places go to the neighbors with the smallest uuids.
    if (graph.nodes_.size() + neighbors.size() > most) std::ranges::sort(neighbors);
    for (const auto& [other, weight] : neighbors) {
      if (graph.nodes_.size() >= most && !graph.places_.contains(other)) continue;
      const uint32_t to = add(other);
      pairs.push_back({std::min(from, to), std::max(from, to), weight});
    }
  }
  graph.connect(std::move(pairs));
  return graph;
}

// Of parallel edges, in either direction, only the strongest counts.
void WorkingGraph::connect(std::vector<Pair> pairs) {
  const auto ends = [](const Pair& pair) { return uint64_t{pair.low} << 32 | pair.high; };
  std::ranges::sort(pairs, [&](const Pair& a, const Pair& b) {
    return ends(a) != ends(b) ? ends(a) < ends(b) : a.weight > b.weight;
  });
  pairs.erase(std::ranges::unique(pairs, {}, ends).begin(), pairs.end());

  starts_.assign(nodes_.size() + 1, 0);
  for (const Pair& pair : pairs) {
    ++starts_[pair.low + 1];
    if (pair.low != pair.high) ++starts_[pair.high + 1];
  }
  for (size_t place = 0; place < nodes_.size(); ++place) starts_[place + 1] += starts_[place];
  edges_.resize(starts_.back());
  std::vector<size_t> next(starts_.begin(), starts_.end() - 1);
  for (const Pair& pair : pairs) {
    edges_[next[pair.low]++] = {pair.high, pair.weight};
    if (pair.low != pair.high) edges_[next[pair.high]++] = {pair.low, pair.weight};
  }
}

std::vector<double> rank(const WorkingGraph& graph, std::span<const Seed> seeds,
                         const RetrievalTuning::Ppr& tuning) {
  const double damping = std::isnan(tuning.damping) ? 0 : std::clamp(tuning.damping, 0.0, 0.999);
  const double tolerance = std::fmax(tuning.tolerance, kSmallest);
  std::vector<double> home(graph.size());
  double sum = 0;
  for (const Seed& seed : seeds) sum += seed.weight;
  for (const Seed& seed : seeds) {
    home[graph.place_of(seed.node)] = seed.weight / std::max(sum, kSmallest);
  }
  std::vector<double> degrees(graph.size());
  for (size_t i = 0; i < graph.size(); ++i) {
    for (const auto& edge : graph.edges(i)) degrees[i] += edge.weight;
  }

  std::vector<double> ranks = home;
  std::vector<double> next(graph.size());
  double change = 0;
  uint64_t iterations = 0;
  do {
    // A walk that is stuck at a node without edges also returns to the seeds.
    double returning = 1 - damping;
    for (size_t i = 0; i < graph.size(); ++i) {
      if (!(degrees[i] > 0)) returning += damping * ranks[i];
    }
    for (size_t i = 0; i < graph.size(); ++i) next[i] = returning * home[i];
    for (size_t i = 0; i < graph.size(); ++i) {
      if (!(degrees[i] > 0)) continue;
      const double share = damping * ranks[i] / degrees[i];
      for (const auto& edge : graph.edges(i)) next[edge.to] += share * edge.weight;
    }
    change = 0;
    for (size_t i = 0; i < graph.size(); ++i) change += std::abs(ranks[i] - next[i]);
    std::swap(ranks, next);
  } while (change >= tolerance && ++iterations < tuning.max_iters);
  return ranks;
}

}  // namespace

Result<Leg> ppr_leg(SearchContext& context, const pb::Retriever& retriever,
                    const LegRequest& request) {
  Leg leg{"ppr", {}};
  const RetrievalTuning::Ppr& tuning = context.collaborators.tuning.ppr;
  if (!tuning.enabled) return leg;
  const std::vector<Seed> seeds = TRY(find_seeds(context, retriever, request));
  if (seeds.empty()) return leg;

  const WorkingGraph graph = TRY(WorkingGraph::grow(context, seeds));
  const std::vector<double> ranks = rank(graph, seeds, tuning);
  std::vector<std::pair<double, uint32_t>> order;
  for (uint32_t i = 0; i < ranks.size(); ++i) {
    if (ranks[i] > 0) order.emplace_back(ranks[i], i);
  }
  std::ranges::sort(order, [&](const auto& a, const auto& b) {
    return a.first != b.first ? a.first > b.first : graph.node(a.second) < graph.node(b.second);
  });
  for (const auto& [score, place] : order) {
    if (leg.candidates.size() >= request.limit) break;
    // An edge that the caller may see can lead to a node that it may not. Facts may also be about a
    // node that is no answer itself.
    const Uuid16& uuid = graph.node(place);
    const NodeFields* node = TRY(context.node(uuid));
    if (!node || !(node->is_answer || retriever.emit_incident_edges)) continue;
    leg.candidates.push_back({ResultKind::kNode, uuid, static_cast<float>(score)});
  }
  if (retriever.emit_incident_edges) {
    leg.candidates = TRY(emit_incident_edges(context, leg.candidates, request.limit));
    leg.label = "ppr:edges";
  }
  return leg;
}

}  // namespace kelbrant::exec::search
