// Tells a leader when to put off its next write. The driver reads no messages while it writes, and
// nearby followers answer a little after the leader's own write has ended. A busy leader that went
// straight on would find every acknowledgement a whole write late. So it waits for the one that
// commits its last write, but no longer than that write took. Where the followers are further away
// than that, waiting only does harm, and it is tried less and less often.

#pragma once

#include <optional>

#include "raft/mailbox.h"
#include "raft/types.h"

namespace kelbrant::raft {

class WritePacer {
 public:
  // The leader has written entries from `first` on. The commit index is that of the start.
  void wrote(Index first, Index committed, Instant start, Instant end);

  // Until when the next write waits, unless the commit index moves first.
  std::optional<Instant> waits_until(Index committed, Instant now) const;

 private:
  bool is_all_that_is_open(Index committed) const { return committed + 1 == first_; }

  // Of the last write.
  Index first_ = 0;
  std::optional<Instant> give_up_at_;

  int pause_ = 0;  // how many writes go without a wait after the next one in vain
  int pause_left_ = 0;
};

}  // namespace kelbrant::raft
