// The turns of a session, to look at what was stored.

#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "graph/queues/sessions.h"

namespace kelbrant::graph {

// Each with its number, in order.
inline Result<std::vector<std::pair<uint64_t, pb::SessionMessage>>> scan_session(
    const Store& store, uint32_t shard, const Uuid16& session) {
  std::vector<std::pair<uint64_t, pb::SessionMessage>> turns;
  rivize::Txn txn = store.begin();
  TRY(visit_newest_turns({txn, store, shard}, session, [&](uint64_t seq, pb::SessionMessage turn) {
    turns.emplace_back(seq, std::move(turn));
    return storage::Walk::kContinue;
  }));
  std::ranges::reverse(turns);
  return turns;
}

}  // namespace kelbrant::graph
