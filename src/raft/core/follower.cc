#include "raft/core/follower.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "raft/core/membership.h"

namespace kelbrant::raft::core {
namespace {

using enum MessageType;

auto contradiction() { return fail(RaftError(RaftError::Kind::kContradiction)); }

Message acknowledgement(const Log& log, Index index) {
  return {.type = kAppendReply, .index = index, .log_term = *log.term(index)};
}

// The log lacks the entry that the append builds on. The hint skips whole terms that cannot agree.
Result<Message> rejection(const Log& log, const Message& append) {
  if (append.index <= log.committed()) return contradiction();
  Index hint = log.last_possible_match(append.index, append.log_term);
  return Message{.type = kAppendReply,
                 .index = append.index,
                 .log_term = log.term(hint).value_or(0),
                 .hint = hint,
                 .reject = true};
}

}  // namespace

Result<Message> accept_append(Log& log, Message append) {
  if (log.is_forgotten(append.index)) return acknowledgement(log, log.committed());
  if (!log.matches(append.index, append.log_term)) return rejection(log, append);

  // Entries that the log already has are kept, with all behind them: this may be an old message.
  auto fresh = std::ranges::find_if(
      append.entries, [&](const Entry& entry) { return !log.matches(entry.index, entry.term); });
  if (fresh != append.entries.end() && fresh->index <= log.committed()) return contradiction();
  for (; fresh != append.entries.end(); ++fresh) log.append(std::move(*fresh));

  Index agreed = append.index + append.entries.size();
  log.commit_to(std::min(append.commit, agreed));
  return acknowledgement(log, agreed);
}

Result<Message> accept_heartbeat(Log& log, const Message& heartbeat) {
  if (!log.is_forgotten(heartbeat.index)) {
    if (!log.matches(heartbeat.index, heartbeat.log_term)) return contradiction();
    log.commit_to(std::min(heartbeat.commit, heartbeat.index));
  }
  return Message{.type = kHeartbeatReply, .round = heartbeat.round};
}

Result<Message> accept_snapshot(Log& log, const ConfState& conf, const Message& message) {
  const SnapshotMeta& meta = message.snapshot->meta;
  if (meta.index <= log.committed()) return acknowledgement(log, log.committed());
  if (meta.term < *log.term(log.committed())) return contradiction();

  if (log.matches(meta.index, meta.term)) {
    // The log is kept: its entries behind the snapshot may already have been acknowledged.
    log.commit_to(meta.index);
  } else {
    auto snapshot = std::make_shared<Snapshot>(*message.snapshot);
    snapshot->meta.conf = meta.conf.index < conf.index ? conf : normalized(meta.conf);
    log.restore(std::move(snapshot));
  }
  return acknowledgement(log, meta.index);
}

}  // namespace kelbrant::raft::core
