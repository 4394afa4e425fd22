#include "raft/core/testing/sim_member.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "base/random.h"
#include "base/testing/test.h"

namespace kelbrant::raft::core {

SimMember::SimMember(const Config& config, std::vector<NodeId> peers, Sabotage sabotage,
                     Checker& checker, std::deque<Message>& network)
    : config_(config),
      sabotage_(sabotage),
      checker_(checker),
      network_(network),
      peers_(std::move(peers)),
      disk_(peers_) {
  restart();
}

void SimMember::restart() {
  const Index base = must(disk_.first_index()) - 1;
  if (machine_.marker.index < base && !disk_.lacks_snapshot()) restore(must(disk_.snapshot(base)));
  SnapshotMeta& state = machine_.marker;
  const ConfState stored = must(disk_.initial_state()).conf;
  if (state.conf.index > stored.index) disk_.set_conf_state(state.conf);
  if (has_state() && state.conf.index < stored.index) state.conf = stored;
  if (const auto term = disk_.term(state.index); !term || *term != state.term) {
    disk_.start_anew(state, checker_.highest_term());
  }
  config_.applied = state.index;
  config_.seed = Random(config_.seed).next();
  process_ = Process{.node = must(RawNode::create(config_, disk_)),
                     .applied = config_.applied,
                     .lease = ReadLease(config_.lease_ticks, 1)};
  observe();
}

Index SimMember::known_commit() {
  const Index stored = must(disk_.initial_state()).hard_state.commit;
  return std::max(machine_.marker.index, std::min(stored, must(disk_.last_index())));
}

void SimMember::lose_log_after(Index last) {
  disk_.append(must(disk_.entries(last, last + 1, 0)));
  HardState hard_state = must(disk_.initial_state()).hard_state;
  hard_state.commit = std::min(hard_state.commit, last);
  disk_.set_hard_state(hard_state);
}

bool SimMember::lose_writes(size_t count, bool with_state) {
  if (count == 0 || count > earlier_.size()) return false;
  earlier_.erase(earlier_.end() - (count - 1), earlier_.end());
  disk_ = std::move(earlier_.back().first);
  if (with_state) machine_ = earlier_.back().second;
  earlier_.pop_back();
  disk_.put_in_doubt(checker_.highest_term());
  restart();
  return true;
}

bool SimMember::lose_disk() {
  if (machine_.marker.index == 0) return false;
  disk_ = MemoryStorage(peers_);
  earlier_.clear();
  restart();
  return true;
}

bool SimMember::lose_everything() {
  if (machine_.marker.index == 0) return false;
  machine_ = {};
  disk_ = MemoryStorage(peers_);
  earlier_.clear();
  restart();
  return true;
}

bool SimMember::lose_machine() {
  machine_ = {};
  disk_.lose_snapshot();
  earlier_.clear();
  restart();
  return true;
}

void SimMember::tick() {
  if (disk_.lacks_snapshot()) compact();
  ticked_at_ = checker_.saw_tick(ticked_at_);
  node().tick();
}

void SimMember::receive(Message message) {
  if (in_pass()) {
    process_->mailbox.push_back(std::move(message));
  } else if (up()) {
    step(std::move(message));
  }
}

// Only an exchange with a leader who is already deposed can be at odds with a member's log.
void SimMember::step(Message message) {
  bool outdated = message.term < checker_.highest_term();
  if (auto stepped = node().step(std::move(message)); !stepped) {
    checker_.require(outdated, config_.id, stepped.error().message());
  }
  observe();
}

bool SimMember::drive() {
  if (!up()) return false;
  Process& process = *process_;
  switch (process.stage) {
    case Stage::kIdle:
      if (!begin_pass()) return false;
      process.stage = process.ready.snapshot ? Stage::kInstall : Stage::kWrite;
      break;
    case Stage::kInstall:
      disk_.install(*process.ready.snapshot, process.ready.hard_state->doubt);
      ++snapshots_installed_;
      process.jobs = {process.ready.snapshot};
      process.change.reset();
      process.stage = Stage::kWrite;
      break;
    case Stage::kWrite:
      write();
      process.stage = Stage::kSendLate;
      break;
    case Stage::kSendLate:
      send(process.ready.late_messages);
      process.stage = Stage::kAdvance;
      break;
    case Stage::kAdvance:
      process.stage = Stage::kIdle;
      end_pass();
  }
  return true;
}

bool SimMember::begin_pass() {
  if (!node().has_ready()) return false;
  observe();
  const uint64_t before = checker_.time();
  Ready& ready = process_->ready = must(node().ready());
  process_->lease.sent_heartbeats(node(), before);
  publish();
  for (const ReadState& state : ready.read_states) {
    auto read = process_->reads.find(state.context);
    if (read != process_->reads.end()) read->second.index = state.index;
  }
  serve_reads();
  std::ranges::move(ready.committed_entries, std::back_inserter(process_->jobs));
  sabotage_pass();
  send(ready.early_messages);
  return true;
}

void SimMember::sabotage_pass() {
  using enum MessageType;
  Ready& ready = process_->ready;
  std::erase_if(ready.late_messages, [&](Message& message) {
    message.in_doubt &= sabotage_ != Sabotage::kHideDoubt;
    bool hasty = (sabotage_ == Sabotage::kAcknowledgeBeforeWrite && message.type == kAppendReply) ||
                 (sabotage_ == Sabotage::kVoteBeforeWrite && message.type == kVoteReply);
    if (hasty) ready.early_messages.push_back(message);
    return hasty;
  });
  if (sabotage_ != Sabotage::kReadWithoutHeartbeat || process_->reads.empty()) return;
  for (const Message& message : ready.early_messages) {
    if (message.type != kHeartbeat) continue;
    process_->mailbox.push_back({.type = kHeartbeatReply,
                                 .from = message.to,
                                 .to = message.from,
                                 .term = message.term,
                                 .round = message.round});
  }
}

void SimMember::write() {
  Ready& ready = process_->ready;
  if (!ready.must_sync) return;
  earlier_.emplace_back(disk_, machine_);
  if (earlier_.size() > kMostLostWrites) earlier_.pop_front();
  if (!ready.entries.empty()) {
    checker_.saw_entries(config_.id, must(disk_.term(ready.entries[0].index - 1)), ready.entries);
  }
  disk_.append(std::move(ready.entries));
  disk_.set_hard_state(*ready.hard_state);
}

void SimMember::end_pass() {
  const uint64_t before = checker_.time();
  LightReady light = must(node().advance_append());
  process_->lease.sent_heartbeats(node(), before);
  publish();
  observe();
  std::ranges::move(light.committed_entries, std::back_inserter(process_->jobs));
  send(light.messages);
  for (Message& message : std::exchange(process_->mailbox, {})) step(std::move(message));
}

void SimMember::send(std::vector<Message>& messages) {
  for (Message& message : messages) {
    checker_.saw_entries(config_.id, message.log_term, message.entries);
    network_.push_back(std::move(message));
  }
}

bool SimMember::apply() {
  if (!up() || process_->change || process_->jobs.empty()) return false;
  Process& process = *process_;
  if (const Entry* entry = std::get_if<Entry>(&process.jobs.front())) {
    checker_.require(entry->index == ++process.applied, config_.id, "applied out of order");
    if (checker_.led(config_.id, entry->term)) checker_.saw_answer(entry->index);
    if (entry->is_change()) process.change = *entry;
    if (!entry->command().empty()) {
      machine_.marker.index = entry->index;
      machine_.marker.term = entry->term;
      machine_.digest = digest_after(machine_.digest, *entry);
    }
  } else {
    restore(*std::get<1>(process.jobs.front()));
    process.applied = machine_.marker.index;
  }
  process.jobs.pop_front();
  checker_.saw_state(config_.id, process.applied, machine_.digest);
  return true;
}

void SimMember::restore(const Snapshot& snapshot) {
  machine_ = {snapshot.meta, load_le<uint64_t>(snapshot.data.data())};
}

bool SimMember::confirm() {
  if (!idle() || node().applied() == process_->applied) return false;
  if (auto entry = std::exchange(process_->change, std::nullopt)) {
    disk_.set_conf_state(must(node().apply_change(*entry)));
    machine_.marker = {node().conf_state(), entry->index, entry->term};
    for (Machine& earlier : earlier_ | std::views::values) earlier = machine_;  // is synced
  }
  node().advance_apply_to(process_->applied);
  publish();
  observe();
  serve_reads();
  return true;
}

void SimMember::read(const Context& context) {
  process_->reads[context] = {checker_.committed()};
  node().read_index(context);
}

void SimMember::publish() {
  const bool has_all =
      node().role() == Role::kLeader && disk_.term(node().applied()).value_or(0) == node().term();
  process_->readable_until = has_all ? process_->lease.end(node()) : 0;
}

void SimMember::read_at_once() {
  if (!up() || process_->readable_until <= 0) return;
  const auto now = static_cast<ReadLease::Time>(checker_.time());
  if (now >= process_->readable_until && sabotage_ != Sabotage::kReadAfterLease) return;
  const Index shown = process_->applied;
  checker_.require(shown >= checker_.answered(), config_.id, "a read was older than an answer");
  checker_.saw_answer(shown);
  ++reads_at_once_;
}

void SimMember::serve_reads() {
  reads_served_ += std::erase_if(process_->reads, [&](const auto& pending) {
    const PendingRead& read = pending.second;
    if (!read.index || *read.index > node().applied()) return false;
    checker_.require(*read.index >= std::min(read.at_least, checker_.kept()), config_.id,
                     "a read was older than a write");
    // Another's state may be ahead of its leader's, so clients are shown only that one.
    if (node().role() == Role::kLeader) checker_.saw_answer(process_->applied);
    return true;
  });
}

void SimMember::compact() {
  confirm();
  Index index = node().applied();
  if (index < must(disk_.first_index()) && !disk_.lacks_snapshot()) return;
  if (machine_.marker.index > index) return;
  machine_.marker = {node().conf_state(), index, must(disk_.term(index))};
  Snapshot snapshot{machine_.marker};
  append_le(snapshot.data, machine_.digest);
  disk_.compact(std::move(snapshot));
}

void SimMember::observe() { checker_.saw_member(node(), disk_, process_->checked); }

}  // namespace kelbrant::raft::core
