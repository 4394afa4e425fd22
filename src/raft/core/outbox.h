// What a member has to say, collected until the next `Ready`.

#pragma once

#include <vector>

#include "raft/core/message.h"
#include "raft/core/ready.h"

namespace kelbrant::raft::core {

struct Outbox {
  // A leader's messages. They promise nothing about its disk but its term and vote, and it became
  // leader only when those were durable.
  std::vector<Message> early;
  // All others, which wait for the write.
  std::vector<Message> late;
  std::vector<ReadState> read_states;

  bool empty() const { return early.empty() && late.empty() && read_states.empty(); }
};

}  // namespace kelbrant::raft::core
