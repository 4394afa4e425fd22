#include "raft/core/leader.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>

#include "raft/core/membership.h"

namespace kelbrant::raft::core {

using enum MessageType;

// How many committed entries a member may have to apply before it can serve as the leader.
constexpr Index kMaxUnapplied = 4096;

static Entry entry_of(ConfChange change) {
  return {.change = std::make_shared<const ConfChange>(std::move(change))};
}

Leader::Leader(const Config& config, const ConfState& conf, Term term, Log& log, Outbox& outbox)
    : config_(config),
      conf_(conf),
      term_(term),
      log_(log),
      outbox_(outbox),
      opening_(log.last_index() + 1),
      pending_change_(log.last_index()),
      heartbeat_at_(config.heartbeat_ticks) {
  track_members();
  if (opening_ == 1) {
    append_change(entry_of({.founding = conf_}));
  } else {
    append({});
  }
}

template <typename ValueOf>
uint64_t Leader::quorum_of(const ConfState& conf, uint64_t own, ValueOf value_of) const {
  return quorum_value(conf, [&](NodeId id) -> uint64_t {
    return id == config_.id ? own : value_of(*std::ranges::find(peers_, id, &Peer::id));
  });
}

Leader::Peer* Leader::find(NodeId id) {
  auto peer = std::ranges::find(peers_, id, &Peer::id);
  return peer == peers_.end() ? nullptr : &*peer;
}

void Leader::tick() {
  ++now_;
  for (Peer& peer : peers_) peer.progress.tick(now_);
  if (transfer_ && now_ >= transfer_->give_up_at) transfer_.reset();
}

bool Leader::has_quorum() const {
  uint64_t heard_at = quorum_of(conf_, now_, [](const Peer& peer) { return peer.heard_at; });
  return now_ - heard_at < config_.election_min_ticks;
}

bool Leader::can_serve(const Peer& peer) const {
  return peer.applied + kMaxUnapplied >= log_.committed();
}

std::vector<MemberProgress> Leader::progress() const {
  std::vector<MemberProgress> progress;
  for (const Peer& peer : peers_) {
    const Index match = peer.progress.match();
    const bool heard = now_ - peer.heard_at < config_.election_min_ticks;
    progress.push_back({.id = peer.id,
                        .match = match,
                        .answering = match > 0 && heard,
                        .can_serve = can_serve(peer)});
  }
  return progress;
}

Result<Index> Leader::propose(Bytes command, std::optional<Context> context) {
  if (transfer_) return fail(RaftError(RaftError::Kind::kTransferring));
  return append({.context = context, .data = std::make_shared<const Bytes>(std::move(command))});
}

Result<Index> Leader::propose_change(std::vector<Change> changes, std::optional<Context> context,
                                     Index applied) {
  if (transfer_) return fail(RaftError(RaftError::Kind::kTransferring));
  if (applied < pending_change_ || conf_.joint()) {
    return fail(RaftError(RaftError::Kind::kChangeInFlight));
  }
  Entry change = entry_of({.changes = std::move(changes)});
  change.context = context;
  TRY(changed(conf_, change));
  return append_change(change);
}

Index Leader::append(Entry entry) {
  entry.term = term_;
  entry.index = log_.last_index() + 1;
  log_.append(std::move(entry));
  return log_.last_index();
}

Index Leader::append_change(const Entry& change) {
  pending_change_ = append(change);
  track_members();
  return pending_change_;
}

bool Leader::leave_joint_due(Index applied) const {
  return conf_.joint() && applied >= pending_change_ && !transfer_;
}

void Leader::conf_changed() {
  track_members();
  if (transfer_ && !conf_.is_voter(transfer_->target)) transfer_.reset();
  advance();
}

void Leader::track_members() {
  next_ = next_conf(conf_, log_.change_after(conf_.index));
  std::vector<NodeId> members;
  std::ranges::set_union(members_of(conf_), members_of(next_), std::back_inserter(members));
  std::erase_if(peers_, [&](const Peer& p) { return !std::ranges::binary_search(members, p.id); });
  for (NodeId id : members) {
    if (id == config_.id || find(id)) continue;
    peers_.push_back({id, Progress(log_.last_index() + 1, config_), now_});
  }
}

// Until the opening entry commits, this leader cannot know how much its predecessors committed,
// only that all of it lies before that entry.
void Leader::read_index(NodeId reader, const Context& context) {
  reads_.push_back({reader, context, std::max(log_.committed(), opening_), round_ + 1});
  answer_reads();
}

uint64_t Leader::confirmed_round() const {
  return quorum_of(conf_, std::numeric_limits<uint64_t>::max(),
                   [](const Peer& peer) { return peer.round; });
}

uint64_t Leader::answered_round() const { return has_handed_over_ ? 0 : confirmed_round(); }

void Leader::answer_reads() {
  if (reads_.empty() || log_.committed() < opening_) return;
  uint64_t confirmed = confirmed_round();
  for (; !reads_.empty() && reads_.front().round <= confirmed; reads_.pop_front()) {
    const Read& read = reads_.front();
    if (read.reader == config_.id) {
      outbox_.read_states.push_back({read.context, read.index});
    } else {
      send(read.reader, {.type = kReadIndexReply, .index = read.index, .context = read.context});
    }
  }
}

void Leader::transfer(NodeId target) {
  const Peer* peer = find(target);
  if (!peer || !conf_.is_voter(target) || (transfer_ && transfer_->target == target)) return;
  if (!can_serve(*peer)) return;
  transfer_ = {target, now_ + config_.election_min_ticks};
  hand_over_if_caught_up(*peer);
}

// `kTimeoutNow` is repeated after every answer of the target, which may have missed the last one or
// had a membership change to apply first.
void Leader::hand_over_if_caught_up(const Peer& peer) {
  if (transfer_ && transfer_->target == peer.id && peer.progress.match() == log_.last_index()) {
    has_handed_over_ = true;
    send(peer.id, {.type = kTimeoutNow, .index = log_.last_index(), .log_term = log_.last_term()});
  }
}

void Leader::unreachable(NodeId id) {
  if (Peer* peer = find(id)) peer->progress.unreachable();
}

Result<> Leader::handle_reply(const Message& reply) {
  Peer* peer = find(reply.from);
  if (!peer) return {};
  bool acknowledges = reply.type == kAppendReply && !reply.reject;
  bool unsent = reply.index > log_.last_index() || reply.round > round_ ||
                (acknowledges && !log_.matches(reply.index, reply.log_term));
  if (unsent) {
    return fail(RaftError(RaftError::Kind::kInvalidMessage, "it answers what was never sent"));
  }

  Progress& progress = peer->progress;
  peer->heard_at = now_;
  if (acknowledges) {
    progress.acknowledged(reply.index);
  } else if (reply.type == kAppendReply) {
    progress.rejected(reply.index, log_.last_possible_match(reply.hint, reply.log_term));
  } else {
    peer->round = std::max(peer->round, reply.round);
    peer->applied = reply.commit;
    progress.answered_heartbeat(log_.last_index());
  }
  advance();
  hand_over_if_caught_up(*peer);
  return {};
}

// An entry of an earlier term can be on a majority and still be overwritten, until one of this term
// is on a majority behind it. From a membership change on, it also takes a majority of those who
// stay: the others may be switched off once the change is in force.
void Leader::advance() {
  const auto held_by = [&](const ConfState& conf) {
    return quorum_of(conf, log_.persisted(), [](const Peer& p) { return p.progress.match(); });
  };
  Index held = held_by(conf_);
  if (held >= opening_) {
    if (next_.index > conf_.index) held = std::min(held, std::max(held_by(next_), next_.index - 1));
    log_.commit_to(held);
  }
  answer_reads();
}

bool Leader::heartbeat_due() const {
  return now_ >= heartbeat_at_ || (!reads_.empty() && reads_.back().round > round_);
}

bool Leader::flush_due(Index applied) const {
  return heartbeat_due() || leave_joint_due(applied) ||
         std::ranges::any_of(peers_, [&](const Peer& peer) {
           return peer.progress.append_due(log_.last_index(), log_.committed());
         });
}

// Sends at most one append per member, so that one that is far behind never delays a pass for long.
StorageResult<> Leader::flush(Index applied) {
  if (leave_joint_due(applied)) append_change(entry_of({}));
  for (Peer& peer : peers_) {
    if (peer.progress.append_due(log_.last_index(), log_.committed())) TRY(send_append(peer));
  }
  if (heartbeat_due()) send_heartbeats();
  return {};
}

StorageResult<> Leader::send_append(Peer& peer) {
  Index previous = peer.progress.next() - 1;
  if (log_.is_forgotten(previous)) return send_snapshot(peer);
  Message append{.type = kAppend,
                 .index = previous,
                 .log_term = *log_.term(previous),
                 .commit = log_.committed()};
  if (previous < log_.last_index() && peer.progress.has_room()) {
    auto entries = log_.entries(previous + 1, log_.last_index() + 1, config_.max_append_bytes);
    if (!entries && entries.error().kind() == StorageError::Kind::kCompacted) {
      return send_snapshot(peer);
    }
    append.entries = TRY(std::move(entries));
  }
  peer.progress.sent_append(append.entries, append.commit);
  send(peer.id, std::move(append));
  return {};
}

StorageResult<> Leader::send_snapshot(Peer& peer) {
  auto found = log_.snapshot(peer.progress.next());
  if (!found && found.error().kind() == StorageError::Kind::kTemporarilyUnavailable) {
    peer.progress.pause();
    return {};
  }
  auto snapshot = std::make_shared<const Snapshot>(TRY(std::move(found)));
  peer.progress.sent_snapshot(snapshot->meta.index, now_ + config_.election_min_ticks);
  send(peer.id, {.type = kSnapshot, .snapshot = std::move(snapshot)});
  return {};
}

void Leader::send_heartbeats() {
  ++round_;
  heartbeat_at_ = now_ + config_.heartbeat_ticks;
  for (const Peer& peer : peers_) {
    Index match = peer.progress.match();
    send(peer.id, {.type = kHeartbeat,
                   .index = match,
                   .log_term = log_.term(match).value_or(0),
                   .commit = log_.committed(),
                   .round = round_});
  }
}

void Leader::send(NodeId to, Message message) {
  message.from = config_.id;
  message.to = to;
  message.term = term_;
  outbox_.early.push_back(std::move(message));
}

}  // namespace kelbrant::raft::core
