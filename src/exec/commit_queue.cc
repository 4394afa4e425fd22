#include "exec/commit_queue.h"

#include <optional>
#include <utility>
#include <vector>

#include "raft/doorbell.h"
#include "wire/codec.h"

namespace kelbrant::exec {

using graph::ApplyReply;

// A caller that waits. Its bell rings when it has its answer, or when it is to serve the others.
struct CommitQueueBase::Turn : raft::Doorbell {
  explicit Turn(Build build) : build(build) {}

  const Build build;  // on the caller's stack
  std::optional<Result<ApplyReply>> answer;
};

Result<ApplyReply> CommitQueueBase::commit(std::string_view group, Build build,
                                           NewRound new_round) {
  const auto turn = std::make_shared<Turn>(build);
  bool waits = false;
  {
    MutexLock lock(mutex_);
    waits = std::exchange(is_served_, true);
    if (waits) waiting_.push(group, turn);
  }
  if (waits) turn->wait();
  if (!turn->answer) {
    serve(turn, new_round);
    pass_on();
  }
  return *std::move(turn->answer);
}

// Runs one round, for this caller and those that wait.
void CommitQueueBase::serve(const TurnPtr& own, NewRound new_round) {
  // Others wait until the whole round is on the disk.
  constexpr size_t kMaxTurns = 256;
  constexpr size_t kMaxBytes = 4 << 20;
  size_t bytes = 0;
  std::vector<TurnPtr> turns;
  void* round = nullptr;
  const auto next = [&]() -> std::optional<Result<pb::EffectsBatch>> {
    if (turns.size() == kMaxTurns || bytes >= kMaxBytes) return std::nullopt;
    const TurnPtr turn = turns.empty() ? own : next_turn();
    if (!turn) return std::nullopt;
    turns.push_back(turn);
    // Only now, since the gate is held.
    if (!round) round = new_round();
    auto batch = turn->build(round);
    if (batch) bytes += wire::encoded_size(*batch);
    return batch;
  };
  auto answers = engine_.commit_run(next, mode_);
  // The engine may fail before it asks for a batch.
  if (turns.empty()) turns.push_back(own);

  const raft::Doorbell::Chain chain;
  for (size_t i = 0; i < turns.size(); ++i) {
    turns[i]->answer = std::move(answers[i]);
    if (turns[i] != own) raft::Doorbell::ring(std::move(turns[i]));
  }
}

CommitQueueBase::TurnPtr CommitQueueBase::next_turn() {
  MutexLock lock(mutex_);
  return waiting_.empty() ? nullptr : waiting_.pop();
}

// Lets the next caller serve the others.
void CommitQueueBase::pass_on() {
  TurnPtr next;
  {
    MutexLock lock(mutex_);
    is_served_ = !waiting_.empty();
    if (is_served_) next = waiting_.pop();
  }
  if (next) raft::Doorbell::ring(std::move(next));
}

}  // namespace kelbrant::exec
