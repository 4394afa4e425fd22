#include "graph/apply/edges/incidence_memory.h"

namespace kelbrant::graph {

bool IncidenceMemory::knows(const Uuid16& node, const keys::EndpointSummary& summary) const {
  const MutexLock lock(mutex_);
  const auto known = nodes_.find(node);
  return known != nodes_.end() && known->second->second == summary;
}

void IncidenceMemory::remember(const Uuid16& node, const keys::EndpointSummary& summary) {
  const MutexLock lock(mutex_);
  if (const auto known = nodes_.find(node); known != nodes_.end()) {
    known->second->second = summary;
    order_.splice(order_.begin(), order_, known->second);
    return;
  }
  if (nodes_.size() == kMaxNodes) {
    nodes_.erase(order_.back().first);
    order_.pop_back();
  }
  order_.emplace_front(node, summary);
  nodes_.emplace(node, order_.begin());
}

void IncidenceMemory::carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                                    const keys::EndpointSummary& after) {
  if (knows(node, before)) remember(node, after);
}

void IncidenceMemory::forget_all() {
  const MutexLock lock(mutex_);
  nodes_.clear();
  order_.clear();
}

}  // namespace kelbrant::graph
