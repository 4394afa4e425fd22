#include "exec/commit_queue.h"

#include <optional>
#include <utility>
#include <vector>

#include "raft/doorbell.h"

namespace kelbrant::exec {

using graph::ApplyReply;

// A caller that waits. Its bell rings when it has its answer, or when it is to serve the others.
struct CommitQueueBase::Turn : raft::Doorbell {
  explicit Turn(Build build) : build(build) {}

  const Build build;  // on the caller's stack
  std::optional<EngineResult<ApplyReply>> answer;
};

EngineResult<ApplyReply> CommitQueueBase::commit(Build build, NewRound new_round) {
  const auto turn = std::make_shared<Turn>(build);
  bool waits = false;
  {
    MutexLock lock(mutex_);
    waiting_.push_back(turn);
    waits = std::exchange(is_served_, true);
  }
  if (waits) turn->wait();
  if (!turn->answer) {
    while (!turn->answer) serve(*turn, new_round);
    pass_on();
  }
  return *std::move(turn->answer);
}

// Runs one round for the callers that wait.
void CommitQueueBase::serve(const Turn& server, NewRound new_round) {
  constexpr size_t kMaxTurns = 256;
  std::vector<TurnPtr> turns;
  void* round = nullptr;
  const auto next = [&]() -> std::optional<Result<pb::EffectsBatch>> {
    const TurnPtr turn = turns.size() < kMaxTurns ? next_turn() : nullptr;
    if (!turn) return std::nullopt;
    turns.push_back(turn);
    // Only now, since the gate is held.
    if (!round) round = new_round();
    return turn->build(round);
  };
  auto answers = engine_.commit_run(next, mode_);
  // If the engine failed before it asked for a batch, the first caller is told.
  if (turns.empty()) turns.push_back(next_turn());

  const raft::Doorbell::Chain chain;
  for (size_t i = 0; i < turns.size(); ++i) {
    turns[i]->answer = std::move(answers[i]);
    if (turns[i].get() != &server) raft::Doorbell::ring(std::move(turns[i]));
  }
}

CommitQueueBase::TurnPtr CommitQueueBase::next_turn() {
  MutexLock lock(mutex_);
  if (waiting_.empty()) return nullptr;
  TurnPtr turn = std::move(waiting_.front());
  waiting_.pop_front();
  return turn;
}

void CommitQueueBase::pass_on() {
  TurnPtr next;
  {
    MutexLock lock(mutex_);
    is_served_ = !waiting_.empty();
    if (is_served_) next = waiting_.front();
  }
  if (next) raft::Doorbell::ring(std::move(next));
}

}  // namespace kelbrant::exec
