#include "raft/core/config.h"

namespace kelbrant::raft::core {

Result<> Config::validate() const {
  auto invalid = [](const char* why) {
    return fail(RaftError(RaftError::Kind::kInvalidConfig, why));
  };
  if (heartbeat_ticks == 0) return invalid("the heartbeat interval must be at least one tick");
  if (election_min_ticks <= heartbeat_ticks) {
    return invalid("the election timeout must be longer than the heartbeat interval");
  }
  if (election_max_ticks <= election_min_ticks) {
    return invalid("the election timeout's upper bound must be above its lower bound");
  }
  if (lease_ticks > election_min_ticks) {
    return invalid("the lease must be no longer than the election timeout");
  }
  if (max_inflight_appends == 0 || max_inflight_bytes == 0) {
    return invalid("at least one append must be allowed in flight");
  }
  return {};
}

}  // namespace kelbrant::raft::core
