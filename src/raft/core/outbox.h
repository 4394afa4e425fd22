// A member's outgoing messages and answered reads, collected until the next `Ready`.

#pragma once

#include <vector>

#include "raft/core/message.h"
#include "raft/core/ready.h"

namespace kelbrant::raft::core {

struct Outbox {
  // A leader's messages, which need not wait for the write: they rely only on its term and vote,
  // and those were durable before it became leader.
  std::vector<Message> early;
  // All other messages, which are sent only once the write is durable.
  std::vector<Message> late;
  std::vector<ReadState> read_states;

  bool empty() const { return early.empty() && late.empty() && read_states.empty(); }
};

}  // namespace kelbrant::raft::core
