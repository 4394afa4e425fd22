#include "exec/search/reach.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "graph/builtins/names.h"

namespace kelbrant::exec::search {

Result<std::vector<Reached>> bfs_reach(SearchContext& context, std::span<const Uuid16> seeds,
                                       uint32_t depth, size_t enough) {
  std::vector<Reached> reached;
  std::unordered_set<Uuid16> visited(seeds.begin(), seeds.end());
  std::vector<Uuid16> frontier(seeds.begin(), seeds.end());
  for (uint32_t hop = 1; hop <= depth && !frontier.empty() && reached.size() < enough; ++hop) {
    std::vector<Uuid16> next;
    for (const Uuid16& node : frontier) {
      std::vector<std::pair<Uuid16, float>> neighbors;
      for (const Link& link : *TRY(context.links(node))) {
        if (visited.contains(link.other)) continue;
        const auto boost = context.follow(link.fields);
        if (boost) neighbors.emplace_back(link.other, link.fields.hebbian_weight * *boost);
      }
      // Of parallel edges the strongest comes first, and the others find the node visited.
      std::ranges::sort(neighbors, [](const auto& a, const auto& b) {
        return a.first != b.first ? a.first < b.first : a.second > b.second;
      });
      for (const auto& [other, weight] : neighbors) {
        if (!visited.insert(other).second || !TRY(context.node(other))) continue;
        reached.push_back({other, hop, weight});
        next.push_back(other);
      }
    }
    frontier = std::move(next);
  }
  return reached;
}

Result<std::vector<Candidate>> emit_incident_edges(SearchContext& context,
                                                   std::span<const Candidate> nodes, size_t limit) {
  constexpr size_t kMostOfOneNode = 8;
  std::unordered_map<Uuid16, float> scores;
  for (const Candidate& node : nodes) {
    std::vector<Uuid16> facts;
    for (const Link& link : *TRY(context.links(node.uuid))) {
      if (link.fields.etype == graph::etypes::kRelatesTo && context.is_answer(link.fields)) {
        facts.push_back(link.edge);
      }
    }
    std::ranges::sort(facts);
    facts.erase(std::ranges::unique(facts).begin(), facts.end());
    facts.resize(std::min(facts.size(), kMostOfOneNode));
    for (const Uuid16& fact : facts) {
      float& best = scores.try_emplace(fact, node.score).first->second;
      if (node.score > best) best = node.score;
    }
  }
  std::vector<Candidate> edges;
  edges.reserve(scores.size());
  for (const auto& [edge, score] : scores) edges.push_back({ResultKind::kEdge, edge, score});
  std::ranges::sort(edges, ranks_before);
  edges.resize(std::min(edges.size(), limit));
  return edges;
}

}  // namespace kelbrant::exec::search
