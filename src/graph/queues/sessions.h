// The turns of a session, word for word, numbered from 0 in the order they were added.

#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "base/function_ref.h"
#include "graph/error.h"
#include "graph/types.h"
#include "storage/scan.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// From the newest turn backwards, until the visitor has seen enough. Those after `last` are passed
// over in one seek.
Result<> visit_newest_turns(const ShardView& at, const Uuid16& session,
                            FunctionRef<storage::Walk(uint64_t seq, pb::SessionMessage)> visit,
                            uint64_t last = std::numeric_limits<uint64_t>::max());

// The number of the next turn. It costs one seek, however long the session is. Only after a wipe it
// also passes over the deleted turns, until they are merged away.
Result<uint64_t> next_session_seq(const ShardView& at, const Uuid16& session);

// The episode of the turn that came next in its session. Nothing for the latest turn, and for what
// is no turn.
Result<std::optional<Uuid16>> next_turn(const ShardView& at, const Uuid16& episode);

}  // namespace kelbrant::graph
