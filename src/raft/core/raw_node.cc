#include "raft/core/raw_node.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "raft/core/apply_window.h"
#include "raft/core/leader.h"
#include "raft/core/log.h"
#include "raft/core/member.h"
#include "raft/core/outbox.h"

namespace kelbrant::raft::core {

struct RawNode::State {
  State(const Config& config, const InitialState& stored, Log opened, Index applied)
      : log(std::move(opened)),
        member(config, stored, log, outbox),
        window(applied, config.max_unapplied_bytes),
        reported_hard(stored.hard_state) {}

  // The member, for a call that is not allowed while a write is in progress.
  Member& idle_member() {
    INVARIANT(!writing, "a ready state is advanced before the node takes anything new");
    return member;
  }

  Result<Leader*> leader() {
    if (Leader* leader = idle_member().leading()) return leader;
    return fail(RaftError(RaftError::Kind::kNotLeader));
  }

  StorageResult<> flush() {
    if (Leader* leader = member.leading()) return leader->flush(window.applied());
    return {};
  }

  Log log;
  Outbox outbox;
  Member member;
  ApplyWindow window;
  SoftState reported_soft;
  HardState reported_hard;
  bool writing = false;
};

Result<RawNode> RawNode::create(const Config& config, Storage& storage) {
  TRY(config.validate());
  InitialState stored = TRY(storage.initial_state());
  Index applied = std::max(config.applied, TRY(storage.first_index()) - 1);
  if (Index last = TRY(storage.last_index()); applied > last) {
    return fail(RaftError(RaftError::Kind::kInvalidConfig,
                          fmt::format("applied index {} is beyond last index {}", applied, last)));
  }
  Log log = TRY(Log::open(storage, applied));
  return RawNode(std::make_unique<State>(config, stored, std::move(log), applied));
}

RawNode::RawNode(std::unique_ptr<State> state) : state_(std::move(state)) {}
RawNode::RawNode(RawNode&&) noexcept = default;
RawNode& RawNode::operator=(RawNode&&) noexcept = default;
RawNode::~RawNode() = default;

void RawNode::tick() { state_->idle_member().tick(); }
Result<> RawNode::step(Message message) { return state_->idle_member().step(std::move(message)); }
void RawNode::campaign() { state_->idle_member().campaign(); }
void RawNode::read_index(const Context& context) { state_->idle_member().read_index(context); }
void RawNode::forget_read(const Context& context) { state_->idle_member().forget_read(context); }
void RawNode::resign() { state_->member.resign(); }

Result<Index> RawNode::propose(Bytes command, std::optional<Context> context) {
  return TRY(state_->leader())->propose(std::move(command), context);
}

Result<Index> RawNode::propose_change(std::vector<Change> changes, std::optional<Context> context) {
  return TRY(state_->leader())->propose_change(std::move(changes), context, applied());
}

void RawNode::transfer(NodeId target) {
  if (Leader* leader = state_->idle_member().leading()) leader->transfer(target);
}

void RawNode::unreachable(NodeId peer) {
  if (Leader* leader = state_->idle_member().leading()) leader->unreachable(peer);
}

bool RawNode::has_ready() const {
  State& state = *state_;
  if (state.writing) return false;
  const Leader* leader = state.member.leading();
  return !state.outbox.empty() || state.log.has_unwritten() ||
         state.window.has_entries(state.log) || state.member.hard_state() != state.reported_hard ||
         state.member.soft_state() != state.reported_soft ||
         (leader && leader->flush_due(applied()));
}

Result<Ready> RawNode::ready() {
  State& state = *state_;
  HardState hard = state.idle_member().hard_state();
  SoftState soft = state.member.soft_state();
  TRY(state.flush());

  Ready ready;
  ready.snapshot = state.log.unwritten_snapshot();
  if (ready.snapshot) state.window.skip_to(ready.snapshot->meta.index);
  ready.committed_entries = TRY(state.window.take_entries(state.log));
  ready.must_sync = state.log.has_unwritten() || hard.term != state.reported_hard.term ||
                    hard.vote != state.reported_hard.vote;
  ready.entries = state.log.begin_write();
  if (std::exchange(state.reported_hard, hard) != hard || ready.must_sync) ready.hard_state = hard;
  if (std::exchange(state.reported_soft, soft) != soft) ready.soft_state = soft;
  ready.read_states = std::exchange(state.outbox.read_states, {});
  std::erase_if(ready.read_states,
                [&](const ReadState& read) { return !state.member.forget_read(read.context); });
  ready.early_messages = std::exchange(state.outbox.early, {});
  ready.late_messages = std::exchange(state.outbox.late, {});
  for (Message& message : ready.late_messages) {
    if (message.type == MessageType::kHeartbeatReply) message.commit = applied();
  }
  state.writing = true;
  return ready;
}

Result<LightReady> RawNode::advance_append() {
  State& state = *state_;
  INVARIANT(std::exchange(state.writing, false), "only a ready state that was taken is advanced");
  state.member.finish_write();
  TRY(state.flush());

  LightReady light;
  if (std::exchange(state.reported_hard.commit, committed()) != committed()) {
    light.commit = committed();
  }
  light.committed_entries = TRY(state.window.take_entries(state.log));
  light.messages = std::exchange(state.outbox.early, {});
  return light;
}

Result<ConfState> RawNode::apply_change(const Entry& entry) {
  INVARIANT(entry.index <= state_->window.handed_out(),
            "only a change that was handed out is applied");
  TRY(state_->idle_member().apply_change(entry));
  return conf_state();
}

void RawNode::advance_apply_to(Index index) {
  state_->window.applied_to(index);
  state_->log.applied_to(index);
}

NodeId RawNode::id() const { return state_->member.id(); }
Role RawNode::role() const { return state_->member.soft_state().role; }
std::optional<NodeId> RawNode::leader_id() const { return state_->member.soft_state().leader; }
Term RawNode::term() const { return state_->member.hard_state().term; }
std::optional<NodeId> RawNode::vote() const { return state_->member.hard_state().vote; }
Index RawNode::applied() const { return state_->window.applied(); }
Index RawNode::committed() const { return state_->log.committed(); }
Index RawNode::persisted() const { return state_->log.persisted(); }
Index RawNode::last_index() const { return state_->log.last_index(); }
const ConfState& RawNode::conf_state() const { return state_->member.conf(); }

uint64_t RawNode::heartbeat_round() const {
  const Leader* leader = state_->member.leading();
  return leader ? leader->heartbeat_round() : 0;
}

uint64_t RawNode::answered_round() const {
  const Leader* leader = state_->member.leading();
  return leader ? leader->answered_round() : 0;
}

bool RawNode::is_in_doubt() const { return state_->member.is_in_doubt(); }
std::vector<NodeId> RawNode::awaited() const { return state_->member.awaited(); }

std::vector<MemberProgress> RawNode::progress() const {
  const Leader* leader = state_->member.leading();
  return leader ? leader->progress() : std::vector<MemberProgress>();
}

}  // namespace kelbrant::raft::core
