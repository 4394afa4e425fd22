// How a follower handles its leader's messages. Each function updates the log and returns the
// reply, still without its sender, receiver and term, or fails and leaves the log unchanged.

#pragma once

#include "raft/core/error.h"
#include "raft/core/log.h"
#include "raft/core/message.h"

namespace kelbrant::raft::core {

Result<Message> accept_append(Log& log, Message append);
Result<Message> accept_heartbeat(Log& log, const Message& heartbeat);
// The snapshot goes on with the member's configuration if its own is older.
Result<Message> accept_snapshot(Log& log, const ConfState& conf, const Message& message);

}  // namespace kelbrant::raft::core
