#include "graph/apply/edges/incidence_memory.h"

#include <algorithm>
#include <utility>

#include "base/hash/hash.h"

namespace kelbrant::graph {
namespace {

uint64_t hash_of(const Uuid16& node, const keys::EndpointSummary& summary) {
  return xxh3(Key::of(node, keys::endpoint_incidence_summary_value(summary).view()));
}

}  // namespace

IncidenceMemory::Places& IncidenceMemory::places_of(const Uuid16& node) {
  if (all_.empty()) all_.resize(kSize);
  return all_[xxh3(node.view()) % kSize];
}

bool IncidenceMemory::knows(const Uuid16& node, const keys::EndpointSummary& summary) {
  const MutexLock lock(mutex_);
  return std::ranges::count(places_of(node), hash_of(node, summary)) > 0;
}

void IncidenceMemory::remember(const Uuid16& node, const keys::EndpointSummary& summary) {
  const MutexLock lock(mutex_);
  Places& places = places_of(node);
  const uint64_t hash = hash_of(node, summary);
  if (std::ranges::count(places, hash) == 0) places[1] = std::exchange(places[0], hash);
}

void IncidenceMemory::carry_forward(const Uuid16& node, const keys::EndpointSummary& before,
                                    const keys::EndpointSummary& after) {
  const MutexLock lock(mutex_);
  std::ranges::replace(places_of(node), hash_of(node, before), hash_of(node, after));
}

void IncidenceMemory::forget_all() {
  const MutexLock lock(mutex_);
  all_.clear();
}

}  // namespace kelbrant::graph
