#include "exec/overlay.h"

#include <algorithm>
#include <utility>

namespace kelbrant::exec {

void Overlay::put_node(NodeRef node) {
  StagedNode& staged = nodes_.at(node->uuid);
  staged.record = std::move(node);
}

void Overlay::put_edge(EdgeRef edge) {
  for (const Bytes* end : {&edge->record.src, &edge->record.dst}) {
    const std::optional<Uuid16> node = Uuid16::from_bytes(*end);
    if (!node) continue;
    std::vector<Uuid16>& edges = incident_[*node];
    // A loop, or an edge that is staged again and again.
    if (edges.empty() || edges.back() != edge->uuid) edges.push_back(edge->uuid);
  }
  StagedEdge& staged = edges_.at(edge->uuid);
  staged.record = std::move(edge);
}

void Overlay::delete_node(const Uuid16& node, bool detach) {
  StagedNode& staged = nodes_.at(node);
  staged.record = nullptr;
  staged.deleted = true;
  staged.detach |= detach;
  drop_vectors(node);
}

void Overlay::delete_edge(const Uuid16& edge) {
  StagedEdge& staged = edges_.at(edge);
  staged.record = nullptr;
  staged.deleted = true;
  drop_vectors(edge);
}

void Overlay::drop_edge(const Uuid16& edge) {
  edges_.at(edge).record = nullptr;
  drop_vectors(edge);
}

void Overlay::push_vector(pb::SetVector vector) {
  vectors_of_[Uuid16::load(vector.uuid.data())].push_back(vectors_.size());
  vectors_.push_back(std::move(vector));
}

void Overlay::drop_vectors(const Uuid16& element) {
  const auto found = vectors_of_.find(element);
  if (found == vectors_of_.end()) return;
  for (const size_t place : found->second) vectors_[place].uuid.clear();
  vectors_of_.erase(found);
}

std::vector<EdgeRef> Overlay::edges_at(const Uuid16& node) const {
  const auto found = incident_.find(node);
  if (found == incident_.end()) return {};
  std::vector<size_t> places;
  for (const Uuid16& edge : found->second) places.push_back(edges_.places.at(edge));
  std::ranges::sort(places);
  places.erase(std::ranges::unique(places).begin(), places.end());

  std::vector<EdgeRef> edges;
  for (const size_t place : places) {
    const EdgeRef& edge = edges_.order[place].second.record;
    // An edge that was created again may have other ends.
    if (edge && (edge->record.src == node.view() || edge->record.dst == node.view())) {
      edges.push_back(edge);
    }
  }
  return edges;
}

std::vector<pb::Effect> Overlay::effects() const {
  std::vector<pb::Effect> effects;
  effects.reserve(nodes_.order.size() + edges_.order.size() + vectors_.size());
  for (const auto& [uuid, staged] : nodes_.order) {
    if (staged.deleted) {
      effects.push_back(
          pb::Effect::delete_node({.uuid = uuid.to_bytes(), .detach = staged.detach}));
    }
    if (staged.record) effects.push_back(pb::Effect::put_node(staged.record->record));
  }
  for (const auto& [uuid, staged] : edges_.order) {
    if (staged.deleted) {
      effects.push_back(pb::Effect::delete_edge({.edge_uuid = uuid.to_bytes()}));
    }
    if (staged.record) effects.push_back(pb::Effect::put_edge(staged.record->record));
  }
  for (const pb::SetVector& vector : vectors_) {
    if (!vector.uuid.empty()) effects.push_back(pb::Effect::set_vector(vector));
  }
  return effects;
}

}  // namespace kelbrant::exec
