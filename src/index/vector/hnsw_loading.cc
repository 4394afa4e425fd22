// Loads an index from its stored image, and repairs the graph where vectors were deleted since.

#include <algorithm>

#include "index/vector/hnsw.h"

namespace kelbrant::index {

Hnsw::Node Hnsw::node(uint32_t id) const {
  return {uuids_[id], tombstones_.contains(id), graph_.level(id)};
}

std::vector<float> Hnsw::direction(uint32_t id) const {
  return without_vector_.contains(id) ? std::vector<float>() : vectors_.direction(id);
}

void Hnsw::load_node(const Node& node) {
  const uint32_t id = count_++;
  vectors_.reserve(count_);
  uuids_.reserve(count_);
  uuids_[id] = node.uuid;
  graph_.add(id, node.level);
  if (node.is_tombstone) {
    tombstones_.add(id);
  } else {
    newest_[node.uuid] = {static_cast<uint32_t>(dimension_), id};
  }
  without_vector_.add(id);
}

void Hnsw::load_vector(uint32_t id, ByteView vector) {
  vectors_.put(id, vector.data());
  without_vector_.remove(id);
}

void Hnsw::finish_loading(std::optional<uint32_t> entry_point, Team& team) {
  const WriteLock lock(mutex_);
  tags_.add_ids(count_);
  for (const uint32_t id : without_vector_) {
    if (!tombstones_.addChecked(id)) continue;
    dirty_.add(id);
  }
  Roaring outside = without_vector_;
  for (uint32_t id = 0; id < count_; ++id) {
    if (outside.contains(id)) continue;
    const uint32_t first = first_with_vector_of(id);
    if (first == id) continue;
    add_copy(first, id);
    outside.add(id);
  }
  sizes_ = {count_, count_ - tombstones_.cardinality()};

  graph_.set_entry_point(entry_point);
  if (!outside.isEmpty()) link_past(outside, team);
  link_lonely(outside, team);
}

// Takes nodes out of the graph. Those linked to them may be linked to their neighbours instead.
void Hnsw::link_past(const Roaring& outside, Team& team) {
  std::vector<std::vector<Graph::Change>> changes(count_);
  team.each(count_, [&](size_t i, size_t) {
    const auto id = static_cast<uint32_t>(i);
    for (size_t layer = 0; layer <= graph_.level(id); ++layer) {
      const std::span<const uint32_t> links = graph_.links(id, layer);
      const auto is_outside = [&](uint32_t link) { return outside.contains(link); };
      if (outside.contains(id)) {
        if (!links.empty()) changes[i].push_back({id, static_cast<uint8_t>(layer), {}});
        continue;
      }
      if (std::ranges::none_of(links, is_outside)) continue;
      std::vector<uint32_t> candidates(links.begin(), links.end());
      for (const uint32_t link : links) {
        if (!is_outside(link)) continue;
        const std::span<const uint32_t> beyond = graph_.links(link, layer);
        candidates.insert(candidates.end(), beyond.begin(), beyond.end());
      }
      std::erase_if(candidates, [&](uint32_t link) { return link == id || is_outside(link); });
      std::ranges::sort(candidates);
      const auto repeated = std::ranges::unique(candidates);
      candidates.erase(repeated.begin(), repeated.end());
      const Graph::Borrowed workspace = graph_.workspace();
      changes[i].push_back({id, static_cast<uint8_t>(layer),
                            graph_.select_neighbors_of(id, candidates, links.size(), *workspace)});
    }
  });
  Graph::Plan plan;
  for (std::vector<Graph::Change>& of_node : changes) {
    for (Graph::Change& change : of_node) {
      dirty_.add(change.node);
      plan.changes.push_back(std::move(change));
    }
  }
  graph_.apply(plan);
}

// Links nodes that have lost all their neighbours, or whose vector was only a copy until now.
void Hnsw::link_lonely(const Roaring& outside, Team& team) {
  std::vector<uint32_t> lonely;
  std::optional<uint32_t> highest;
  for (uint32_t id = 0; id < count_; ++id) {
    if (outside.contains(id)) continue;
    if (graph_.links(id, 0).empty()) {
      lonely.push_back(id);
    } else if (!highest || graph_.level(id) > graph_.level(*highest)) {
      highest = id;
    }
  }
  const std::optional<uint32_t> entry_point = graph_.entry_point();
  if (!entry_point || outside.contains(*entry_point) || graph_.links(*entry_point, 0).empty()) {
    graph_.set_entry_point(highest);
  }
  for (std::span<const uint32_t> left = lonely; !left.empty();) {
    const auto batch = left.first(std::min(Graph::kBatch, left.size()));
    const Graph::Plan plan = graph_.plan(batch, team);
    for (const Graph::Change& change : plan.changes) dirty_.add(change.node);
    graph_.apply(plan);
    left = left.subspan(batch.size());
  }
}

}  // namespace kelbrant::index
