#include "raft/driver/write_pacer.h"

#include <algorithm>

#include "raft/config.h"

namespace kelbrant::raft {
namespace {

constexpr int kLongestPause = 127;

}  // namespace

void WritePacer::wrote(Index first, Index committed, Instant start, Instant end) {
  if (committed >= first_) {
    pause_ = pause_left_ = 0;
  } else if (give_up_at_ && is_all_that_is_open(committed)) {
    pause_left_ = pause_;
    pause_ = std::min(2 * pause_ + 1, kLongestPause);
  }
  first_ = first;
  if (pause_left_ > 0) {
    --pause_left_;
    give_up_at_.reset();
  } else {
    give_up_at_ = end + std::min<Instant::duration>(end - start, kTickInterval);
  }
}

std::optional<Instant> WritePacer::waits_until(Index committed, Instant now) const {
  if (!give_up_at_ || now >= *give_up_at_ || !is_all_that_is_open(committed)) return std::nullopt;
  return give_up_at_;
}

}  // namespace kelbrant::raft
