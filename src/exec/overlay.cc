#include "exec/overlay.h"

#include <algorithm>
#include <bit>
#include <tuple>
#include <utility>

#include "exec/eval/operators.h"
#include "exec/eval/properties.h"

namespace kelbrant::exec {
namespace {

// The same for equal texts, and for equal numbers of any kind.
Bytes key_of(const RuntimeValue& value) {
  if (const auto* text = value.as<std::string>()) return "t" + *text;
  Bytes key = "n";
  append_be(key, std::bit_cast<uint64_t>(as_number(value).value_or(0) + 0.0));  // -0 becomes 0
  return key;
}

Bytes key_of(uint32_t label) {
  Bytes key;
  append_be(key, label);
  return key;
}

}  // namespace

void Overlay::put_node(std::shared_ptr<Node> node) {
  const size_t place = nodes_.place_of(node->uuid);
  nodes_.order[place].second.record = std::move(node);
  node_log_.push_back(place);
}

void Overlay::put_edge(std::shared_ptr<Edge> edge) {
  for (const Bytes* end : {&edge->record.src, &edge->record.dst}) {
    const std::optional<Uuid16> node = Uuid16::from_bytes(*end);
    if (!node) continue;
    std::vector<Uuid16>& edges = incident_[*node];
    // Duplicates come from loops, and from edges staged again and again.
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

void Overlay::refresh(RuntimeValue& value) const {
  if (const NodeRef* old = value.node()) {
    const StagedNode* staged = node((*old)->uuid);
    if (staged && staged->record) value = RuntimeValue(NodeRef(staged->record));
  } else if (const EdgeRef* old = value.edge()) {
    const StagedEdge* staged = edge((*old)->uuid);
    if (staged && staged->record) value = RuntimeValue(EdgeRef(staged->record));
  }
}

template <typename Element>
auto Overlay::Elements<Element>::records(std::vector<size_t> at) const -> std::vector<Ref> {
  std::ranges::sort(at);
  at.erase(std::ranges::unique(at).begin(), at.end());
  std::vector<Ref> records;
  for (const size_t place : at) {
    if (const auto& record = order[place].second.record) records.push_back(record);
  }
  return records;
}

std::vector<NodeRef> Overlay::nodes() const { return nodes_.records(node_log_); }

template <typename AddTo>
std::vector<NodeRef> Overlay::look_up(NodeIndex& index, const Bytes& key, AddTo add_to) {
  for (; index.known < node_log_.size(); ++index.known) {
    const size_t place = node_log_[index.known];
    const auto& node = nodes_.order[place].second.record;
    if (node) add_to(node->record, [&](const Bytes& own) { index.places[own].push_back(place); });
  }
  const auto found = index.places.find(key);
  return found == index.places.end() ? std::vector<NodeRef>() : nodes_.records(found->second);
}

std::vector<NodeRef> Overlay::nodes_with_label(uint32_t label) {
  return look_up(by_label_, key_of(label), [](const pb::NodeRecord& node, auto add) {
    for (const uint32_t own : node.labels) add(key_of(own));
  });
}

std::vector<NodeRef> Overlay::nodes_with(std::string_view property,
                                         const RuntimeValue& text_or_number) {
  NodeIndex& index = by_property_[std::string(property)];
  return look_up(index, key_of(text_or_number), [&](const pb::NodeRecord& node, auto add) {
    const auto value = node_property(node, property);
    if (value && (value->as<std::string>() || as_number(*value))) add(key_of(*value));
  });
}

std::vector<EdgeRef> Overlay::edges_at(const Uuid16& node, const Uuid16* other) const {
  static const std::vector<Uuid16> kNone;
  const auto incident = [&](const Uuid16& end) -> const std::vector<Uuid16>& {
    const auto found = incident_.find(end);
    return found == incident_.end() ? kNone : found->second;
  };
  const std::vector<Uuid16>* candidates = &incident(node);
  if (other && incident(*other).size() < candidates->size()) candidates = &incident(*other);
  std::vector<size_t> places;
  for (const Uuid16& edge : *candidates) places.push_back(edges_.places.at(edge));

  std::vector<EdgeRef> edges = edges_.records(std::move(places));
  // An edge that was staged again may have other ends by now.
  std::erase_if(edges, [&](const EdgeRef& edge) {
    const auto& [src, dst] = std::tie(edge->record.src, edge->record.dst);
    const bool leaves = src == node.view() && (!other || dst == other->view());
    const bool arrives = dst == node.view() && (!other || src == other->view());
    return !leaves && !arrives;
  });
  return edges;
}

std::vector<pb::Effect> Overlay::take_effects() {
  const auto take = [](const auto& element) {
    // An answer may show it, too.
    return element.use_count() == 1 ? std::move(element->record) : element->record;
  };
  std::vector<pb::Effect> effects;
  effects.reserve(nodes_.order.size() + edges_.order.size() + vectors_.size());
  for (auto& [uuid, staged] : nodes_.order) {
    if (staged.deleted) {
      effects.push_back(
          pb::Effect::delete_node({.uuid = uuid.to_bytes(), .detach = staged.detach}));
    }
    if (staged.record) effects.push_back(pb::Effect::put_node(take(staged.record)));
  }
  for (auto& [uuid, staged] : edges_.order) {
    if (staged.deleted) {
      effects.push_back(pb::Effect::delete_edge({.edge_uuid = uuid.to_bytes()}));
    }
    if (staged.record) effects.push_back(pb::Effect::put_edge(take(staged.record)));
  }
  for (pb::SetVector& vector : vectors_) {
    if (vector.uuid.empty()) continue;
    effects.push_back(pb::Effect::set_vector(
        {.vkind = vector.vkind, .uuid = vector.uuid, .values = std::move(vector.values)}));
  }
  return effects;
}

}  // namespace kelbrant::exec
