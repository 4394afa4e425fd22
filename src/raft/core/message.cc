#include "raft/core/message.h"

namespace kelbrant::raft::core {
namespace {

// The bound of terms and indexes. No group reaches it, and sums of smaller numbers do not overflow.
constexpr uint64_t kMaxNumber = uint64_t{1} << 63;

auto malformed(const char* why) { return fail(RaftError(RaftError::Kind::kInvalidMessage, why)); }

bool is_log_position(Index index, Term term, const Message& message) {
  return index < kMaxNumber && term <= message.term && (index == 0) == (term == 0);
}

Result<> check_append(const Message& message) {
  Index index = message.index;
  Term term = message.log_term;
  if (!is_log_position(index, term, message)) return malformed("impossible log position");
  for (const Entry& entry : message.entries) {
    if (entry.index != ++index) return malformed("entries are not consecutive");
    if (entry.term < term || !is_log_position(index, entry.term, message)) {
      return malformed("terms of entries are out of order");
    }
    term = entry.term;
  }
  return {};
}

Result<> check_snapshot(const Message& message) {
  if (!message.snapshot) return malformed("the snapshot is missing");
  const SnapshotMeta& meta = message.snapshot->meta;
  if (!is_log_position(meta.index, meta.term, message)) return malformed("impossible log position");
  if (meta.conf.voters.empty()) return malformed("the snapshot lists no voter");
  return {};
}

}  // namespace

Result<> check_well_formed(const Message& message) {
  if (message.type < MessageType::kPreVote || message.type > MessageType::kTimeoutNow) {
    return malformed("unknown type");
  }
  if (message.from == message.to) return malformed("sent by its receiver");
  // Term 0 occurs only when a member that has seen no term yet rejects a pre-vote.
  if (message.term >= kMaxNumber ||
      (message.term == 0 && message.type != MessageType::kPreVoteReply)) {
    return malformed("impossible term");
  }
  if (message.type == MessageType::kAppend || !message.entries.empty()) {
    TRY(check_append(message));
  }
  if (message.type == MessageType::kSnapshot) return check_snapshot(message);
  return {};
}

}  // namespace kelbrant::raft::core
