#include "graph/apply/edges/incidence_memory.h"

#include "base/hash/hash.h"

namespace kelbrant::graph {
namespace {

uint64_t hash_of(const Uuid16& node, const keys::EndpointSummary& summary) {
  return xxh3(Key::of(node, keys::endpoint_incidence_summary_value(summary).view()));
}

}  // namespace

bool IncidenceMemory::knows(const Uuid16& node, const keys::EndpointSummary& summary) const {
  const MutexLock lock(mutex_);
  return !places_.empty() && places_[xxh3(node.view()) % kPlaces] == hash_of(node, summary);
}

void IncidenceMemory::remember(const Uuid16& node, const keys::EndpointSummary& summary) {
  const MutexLock lock(mutex_);
  if (places_.empty()) places_.resize(kPlaces);
  places_[xxh3(node.view()) % kPlaces] = hash_of(node, summary);
}

void IncidenceMemory::carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                                    const keys::EndpointSummary& after) {
  if (knows(node, before)) remember(node, after);
}

void IncidenceMemory::forget_all() {
  const MutexLock lock(mutex_);
  places_.clear();
}

}  // namespace kelbrant::graph
