#include "exec/search/organizer.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <utility>

#include "settings/catalog.h"

namespace kelbrant::exec::search {
namespace {

using settings::constant;

// All paths of one edge are scored, but only this many longer ones: twenty entities that are all
// linked both ways have 391 million paths of six edges.
constexpr size_t kMostLongPaths = 100'000;
// The longest path, whatever a recipe asks for: each step searches all of it for loops.
constexpr uint32_t kMostHops = 64;

struct Parameters {
  explicit Parameters(const pb::Organize& organize)
      : top_k(organize.top_k == 0 ? constant("search.default_top_k") : organize.top_k),
        alpha(organize.alpha > 0 && organize.alpha <= 1 ? organize.alpha
                                                        : constant<float>("search.default_alpha")),
        theta(organize.theta > 0 ? organize.theta : 0.01F),
        max_hops(organize.max_hops == 0 ? constant("search.max_hops")
                                        : std::min(organize.max_hops, kMostHops)) {}

  size_t top_k;
  float alpha;  // the share that is left after a hop
  float theta;  // a node sends nothing if it has less for each neighbour
  uint32_t max_hops;
};

class FlowPruning {
 public:
  FlowPruning(SearchContext& context, const Parameters& parameters, std::vector<Candidate> seeds)
      : context_(context), parameters_(parameters), seeds_(std::move(seeds)) {
    for (const Candidate& seed : seeds_) nodes_[place_of(seed.uuid)].resource = 1;
  }

  Result<> propagate() {
    std::vector<size_t> frontier = seeds_in_order();
    for (uint32_t hop = 0; hop < parameters_.max_hops && !frontier.empty(); ++hop) {
      // What arrives during a hop is sent on in the next one.
      std::vector<float> resources;
      for (const size_t node : frontier) resources.push_back(nodes_[node].resource);
      const size_t first_new = nodes_.size();
      for (size_t i = 0; i < frontier.size(); ++i) TRY(send(frontier[i], resources[i]));
      frontier.clear();
      for (size_t node = first_new; node < nodes_.size(); ++node) frontier.push_back(node);
      sort_by_uuid(frontier);
    }
    return {};
  }

  // The seeds on the best paths, scored by the resource that they have. None if nothing has flowed.
  Leg pruned() {
    Leg leg{"flowprune", {}};
    for (const size_t node : nodes_on_best_paths()) {
      if (node < seeds_.size()) {
        leg.candidates.push_back({ResultKind::kNode, nodes_[node].uuid, nodes_[node].resource});
      }
    }
    std::ranges::sort(leg.candidates, ranks_before);
    return leg;
  }

  // A few of the isolated seeds, which no resource has reached or left.
  Leg rescued() const {
    const size_t most = parameters_.top_k > 7 ? std::min<size_t>(4, parameters_.top_k / 4) : 1;
    Leg leg{"flowprune:rescue", {}};
    for (size_t i = 0; i < seeds_.size() && leg.candidates.size() < most; ++i) {
      if (!nodes_[i].is_linked) leg.candidates.push_back(seeds_[i]);
    }
    return leg;
  }

 private:
  struct Flow {
    size_t to;
    float amount;
  };
  struct Node {
    Uuid16 uuid;
    float resource = 0;
    bool is_linked = false;
    std::vector<Flow> flows = {};  // by the uuids of the receivers
  };

  // A path as a linked list: its last node, and the step before it.
  struct Step {
    size_t parent;
    size_t node;
    uint32_t hops = 0;
    float sum = 0;  // of the flows

    float score() const { return sum / static_cast<float>(hops); }
  };

  // The seeds have the first places, in their order.
  size_t place_of(const Uuid16& uuid) {
    const auto [found, is_new] = places_.try_emplace(uuid, nodes_.size());
    if (is_new) nodes_.push_back({uuid});
    return found->second;
  }

  void sort_by_uuid(std::vector<size_t>& nodes) const {
    std::ranges::sort(nodes, {}, [this](size_t node) { return nodes_[node].uuid; });
  }

  std::vector<size_t> seeds_in_order() const {
    std::vector<size_t> seeds(seeds_.size());
    for (size_t i = 0; i < seeds.size(); ++i) seeds[i] = i;
    sort_by_uuid(seeds);
    return seeds;
  }

  // To the neighbours that the search may reach, in proportion to the weights of their edges.
  Result<> send(size_t from, float resource) {
    std::map<Uuid16, float> weights;
    for (const Link& link : *TRY(context_.links(nodes_[from].uuid))) {
      if (!link.is_outgoing) continue;
      const std::optional<float> weight = context_.follow(link.fields);
      if (!weight) continue;
      float& best = weights.try_emplace(link.other, *weight).first->second;
      best = std::max(best, *weight);
    }
    std::vector<std::pair<Uuid16, float>> neighbors;
    float total = 0;
    for (const auto& [uuid, weight] : weights) {
      if (!TRY(context_.node(uuid))) continue;
      neighbors.emplace_back(uuid, weight);
      total += weight;
      if (resource / static_cast<float>(neighbors.size()) < parameters_.theta) return {};
    }
    if (!(total > 0)) return {};
    nodes_[from].is_linked = true;
    for (const auto& [uuid, weight] : neighbors) {
      const float amount = parameters_.alpha * resource * weight / total;
      const size_t to = place_of(uuid);
      nodes_[to].resource += amount;
      nodes_[to].is_linked = true;
      nodes_[from].flows.push_back({to, amount});
    }
    return {};
  }

  // The shortest first, and those of one length in the order of their uuids.
  std::vector<Step> paths() const {
    std::vector<Step> steps;
    for (const size_t seed : seeds_in_order()) steps.push_back({steps.size(), seed});
    size_t long_paths = 0;
    for (size_t i = 0; i < steps.size(); ++i) {
      const Step last = steps[i];
      if (last.hops == parameters_.max_hops) break;
      for (const Flow& flow : nodes_[last.node].flows) {
        if (is_on_path(steps, i, flow.to)) continue;
        if (last.hops > 0 && ++long_paths > kMostLongPaths) return steps;
        steps.push_back({i, flow.to, last.hops + 1, last.sum + flow.amount});
      }
    }
    return steps;
  }

  static bool is_on_path(const std::vector<Step>& steps, size_t last, size_t node) {
    while (steps[last].node != node) {
      if (steps[last].hops == 0) return false;
      last = steps[last].parent;
    }
    return true;
  }

  std::vector<size_t> nodes_on_best_paths() const {
    const std::vector<Step> steps = paths();
    // Lexicographically by the nodes of the paths.
    const auto comes_first = [&](size_t a, size_t b) {
      size_t x = a;
      size_t y = b;
      while (steps[x].hops > steps[y].hops) x = steps[x].parent;
      while (steps[y].hops > steps[x].hops) y = steps[y].parent;
      return x != y ? x < y : steps[a].hops < steps[b].hops;
    };
    std::vector<size_t> ends;
    for (size_t i = seeds_.size(); i < steps.size(); ++i) ends.push_back(i);
    const auto best_end = ends.begin() + std::min(parameters_.top_k, ends.size());
    std::ranges::partial_sort(ends, best_end, [&](size_t a, size_t b) {
      const float left = steps[a].score();
      const float right = steps[b].score();
      return left != right ? left > right : comes_first(a, b);
    });
    ends.erase(best_end, ends.end());

    std::vector<size_t> nodes;
    for (size_t step : ends) {
      for (; steps[step].hops > 0; step = steps[step].parent) nodes.push_back(steps[step].node);
      nodes.push_back(steps[step].node);
    }
    std::ranges::sort(nodes);
    nodes.erase(std::ranges::unique(nodes).begin(), nodes.end());
    return nodes;
  }

  SearchContext& context_;
  const Parameters parameters_;
  const std::vector<Candidate> seeds_;
  std::vector<Node> nodes_;
  std::unordered_map<Uuid16, size_t> places_;
};

Result<bool> is_entity(SearchContext& context, const Candidate& candidate) {
  if (candidate.kind == ResultKind::kEdge) return false;
  const NodeFields* node = TRY(context.node(candidate.uuid));
  return !node || !node->is_episode;
}

}  // namespace

Result<> apply_organize(SearchContext& context, const pb::Organize& organize,
                        std::vector<Leg>& legs) {
  if (organize.kind != pb::OrganizerKind::kFlowPrune) return {};
  std::vector<Candidate> seeds;
  for (const Candidate& candidate : union_pool(legs)) {
    if (TRY(is_entity(context, candidate))) seeds.push_back(candidate);
  }
  FlowPruning pruning(context, Parameters(organize), std::move(seeds));
  TRY(pruning.propagate());

  std::vector<Leg> organized = {pruning.pruned()};
  // No two entities are connected, so none is better than another.
  if (organized[0].candidates.empty()) return {};
  organized.push_back(pruning.rescued());
  for (Leg& leg : legs) {
    Leg& rest = organized.emplace_back(Leg{std::move(leg.label), {}});
    for (const Candidate& candidate : leg.candidates) {
      if (!TRY(is_entity(context, candidate))) rest.candidates.push_back(candidate);
    }
  }
  std::erase_if(organized, [](const Leg& leg) { return leg.candidates.empty(); });
  legs = std::move(organized);
  return {};
}

}  // namespace kelbrant::exec::search
