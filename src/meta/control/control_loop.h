// How the leader of the meta group decides for the whole cluster.

#pragma once

#include <chrono>
#include <memory>
#include <utility>

#include "base/threads/periodic_thread.h"
#include "meta/meta_handle.h"
#include "meta/rows.h"
#include "settings/catalog.h"

namespace kelbrant::meta {

// Every 2 s while this node leads the meta group, asks a `Decider` what to propose by what is
// stored. It may remember what it needs for the next time, but begins anew whenever the node comes
// to lead. What cannot be stored now is decided again.
template <typename Decider>
PeriodicThread::Pass decide_while_leading(std::shared_ptr<MetaHandle> group,
                                          std::shared_ptr<const Store> store) {
  return [group = std::move(group), store = std::move(store), decider = Decider()]() mutable {
    if (!group->is_meta_leader()) {
      decider = Decider();
    } else if (const auto commands = decider.decide(*store)) {
      for (const pb::MetaCommand& command : *commands) (void)group->propose(command);
    }
    constexpr std::chrono::milliseconds kInterval(
        settings::constant("server.balancer.interval_ms"));
    return kInterval;
  };
}

}  // namespace kelbrant::meta
