// Writes the first state of a new cluster, once its meta group has a leader.

#include <chrono>

#include "base/threads/periodic_thread.h"
#include "meta/initial_placement.h"
#include "meta/meta_group.h"
#include "meta/meta_handle.h"
#include "meta/routing.h"
#include "node/bring_up.h"

namespace kelbrant::node {
namespace {

StartResult<> seed(Node& node) {
  // Of a new cluster, this is what the flags say of it.
  const auto first = node.handles.require<meta::RoutingCache>()->current();
  const auto again_until_done = [&](auto seed) {
    return [seed, first, group = node.handles.require<meta::MetaHandle>(),
            store = node.handles.require<meta::MetaGroup>()->store]()
               -> std::optional<std::chrono::nanoseconds> {
      if (seed(*group, *store, first->table())) return std::nullopt;
      return std::chrono::milliseconds(200);
    };
  };
  node.keep<PeriodicThread>("kelbrant-dod-meta-placement", again_until_done(meta::seed_placement),
                            "spawn dod meta placement thread");
  node.keep<PeriodicThread>("kelbrant-dod-desired-leadership",
                            again_until_done(meta::seed_desired_leaders),
                            "spawn dod desired-leadership seed thread");
  return {};
}

}  // namespace

StepFile seeding_step() { return {Step::kLeadership, Runs::kInClusters, seed}; }

}  // namespace kelbrant::node
