#include "raft/core/read_lease.h"

#include <limits>
#include <utility>

namespace kelbrant::raft::core {

void ReadLease::sent_heartbeats(const RawNode& node, Time before) {
  if (std::exchange(term_, node.term()) != node.term()) {
    heartbeats_.clear();
    newest_round_ = 0;
  }
  while (!heartbeats_.empty() && heartbeats_.front().sent + length_ <= before) {
    heartbeats_.pop_front();
  }
  if (const uint64_t round = node.heartbeat_round(); round > newest_round_) {
    heartbeats_.push_back({round, before});
    newest_round_ = round;
  }
}

ReadLease::Time ReadLease::end(const RawNode& node) {
  constexpr Time kNever = std::numeric_limits<Time>::max();
  constexpr Time kLongAgo = std::numeric_limits<Time>::min();
  const uint64_t answered = node.answered_round();
  if (answered == std::numeric_limits<uint64_t>::max()) return kNever;
  if (term_ != node.term()) return kLongAgo;
  while (!heartbeats_.empty() && heartbeats_.front().round < answered) heartbeats_.pop_front();
  if (heartbeats_.empty() || heartbeats_.front().round > answered) return kLongAgo;
  return heartbeats_.front().sent + length_;
}

}  // namespace kelbrant::raft::core
