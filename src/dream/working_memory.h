// Which turns of a session an agent has in mind. A turn's attention halves every five minutes after
// it was said; the 64 turns with the most attention make up the working memory. None of this is
// stored: it is worked out whenever it is read.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "dream/learning/stats_buffer.h"
#include "graph/error.h"
#include "graph/types.h"
#include "settings/catalog.h"
#include "wire/pb/records.h"

namespace kelbrant::dream {

inline constexpr int64_t kAttentionHalfLifeUs =
    settings::constant("adaptive.attention_half_life_us");
inline constexpr size_t kWorkingMemoryCapacity =
    settings::constant("adaptive.session_attention_capacity");

struct WorkingTurn {
  uint64_t seq = 0;
  float attention = 0;  // now
  pb::SessionMessage message;
};

// Those with at least `min_attention` (0 keeps all of the 64), the highest first and among equals
// the latest. It looks at the end of the session only, however long that is. `may_keep` is asked
// for the memory of each turn: if it has none, the turn is listed without its message.
Result<std::vector<WorkingTurn>> working_memory_view(const graph::ShardView& at,
                                                     const graph::Uuid16& session, int64_t now_us,
                                                     float min_attention,
                                                     FunctionRef<bool(size_t)> may_keep);

// Notes that what is still in mind when a session closes was worth remembering. Nothing reads that
// yet. Returns how many episodes were promoted.
size_t promote_session(const graph::Uuid16& session, std::string_view group_id,
                       std::span<const WorkingTurn> working_memory, StatsBuffer& stats);

}  // namespace kelbrant::dream
