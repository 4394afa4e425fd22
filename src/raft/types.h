// The basic types that all parts of a Raft group share.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "raft/core/types.h"

namespace kelbrant::raft {

using core::ConfState;
using core::Entry;
using core::Index;
using core::NodeId;
using core::SnapshotMeta;
using core::Term;

// 0 for a cluster's meta group, else the id of the shard.
using GroupId = uint32_t;

// One membership change: add a learner, add or promote a voter, or remove a node.
using DodConfChange = core::Change;

// Who may serve a linearizable read: any member, or one only for as long as it leads.
enum class Reader : bool { kAnyMember, kLeader };

struct LogId {
  Index index = 0;
  Term term = 0;

  bool operator==(const LogId&) const = default;
};

// What a proposer receives: the state machine's reply to its command, and the entry that held it.
struct Applied {
  Bytes reply;
  Index index = 0;
  Term term = 0;
};

// Identifies a read or a proposal: the node that asked, and its number there.
inline core::Context make_context(NodeId node, uint64_t seq) {
  core::Context context;
  store_be(context.data(), node);
  store_be(context.data() + 8, seq);
  return context;
}

}  // namespace kelbrant::raft
