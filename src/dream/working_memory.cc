#include "dream/working_memory.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "graph/episode.h"
#include "graph/queues/sessions.h"

namespace kelbrant::dream {
namespace {

// Turns are read from the newest to the oldest, and attention falls with age. After this many in a
// row that found no place, the older ones are not read.
constexpr size_t kEnoughFailures = 64;

float attention_at(const pb::SessionMessage& turn, int64_t now_us) {
  const double elapsed =
      std::max(0.0, static_cast<double>(now_us) - static_cast<double>(turn.last_touch_us));
  return static_cast<float>(turn.attention0 * std::exp2(-elapsed / kAttentionHalfLifeUs));
}

bool ranks_before(const WorkingTurn& a, const WorkingTurn& b) {
  return a.attention != b.attention ? a.attention > b.attention : a.seq > b.seq;
}

}  // namespace

Result<std::vector<WorkingTurn>> working_memory_view(const graph::ShardView& at,
                                                     const graph::Uuid16& session, int64_t now_us,
                                                     float min_attention,
                                                     FunctionRef<bool(size_t)> may_keep) {
  std::vector<WorkingTurn> best;  // in order
  size_t failures = 0;
  const auto compete = [&](uint64_t seq, pb::SessionMessage message) {
    WorkingTurn turn{.seq = seq, .attention = attention_at(message, now_us)};
    const bool is_full = best.size() == kWorkingMemoryCapacity;
    const bool has_place = turn.attention >= min_attention &&  // false for NaN
                           (!is_full || ranks_before(turn, best.back()));
    if (!has_place) {
      return ++failures == kEnoughFailures ? storage::Walk::kStop : storage::Walk::kContinue;
    }
    failures = 0;
    if (may_keep(message.content.size())) turn.message = std::move(message);
    if (is_full) best.pop_back();
    best.insert(std::ranges::upper_bound(best, turn, ranks_before), std::move(turn));
    return storage::Walk::kContinue;
  };
  TRY(graph::visit_newest_turns(at, session, compete));
  return best;
}

size_t promote_session(const graph::Uuid16& session, std::string_view group_id,
                       std::span<const WorkingTurn> working_memory, StatsBuffer& stats) {
  size_t promoted = 0;
  for (const auto& [seq, attention, message] : working_memory) {
    const float boost = std::min(attention * 0.1f, 0.15f);
    if (!(boost > 0)) continue;
    stats.record_promotion(
        graph::episode_uuid_from_parts(session, seq, message.kind, message.t_ref_us, group_id,
                                       message.source_description, message.content),
        boost);
    ++promoted;
  }
  return promoted;
}

}  // namespace kelbrant::dream
