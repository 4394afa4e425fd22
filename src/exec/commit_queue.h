// Lets many callers share one hold of the write gate, and with it one sync of the log.
//
// Whoever comes first builds a batch for each of those who wait, one after another, and proposes
// them all before waiting for any. The store does not show the earlier ones yet, so the builders of
// a round tell each other through the `Round`: a plain object that is made anew, from the store and
// the shard, whenever a round begins. That is where a builder counts on what it must not give out
// twice.
//
//   struct Turns {
//     Turns(const storage::Store& store, uint32_t shard);
//     std::unordered_map<Uuid16, uint64_t> next_seq;
//   };
//   CommitQueue<Turns> turns(engine);
//   auto added = TRY(turns.commit([&](Turns& round) { return add_turn(round, request); }));
//
// A builder returns a batch, or a batch and a value (batch_builder.h). If it fails, or its batch is
// refused, the round ends there, and those behind it are built again from what the store then
// holds: nothing has to be undone, and no number is left out.

#pragma once

#include <deque>
#include <memory>
#include <optional>

#include "base/threads/mutex.h"
#include "exec/engine.h"

namespace kelbrant::exec {

class CommitQueueBase {
 protected:
  using Build = FunctionRef<Result<pb::EffectsBatch>(void* round)>;
  // Makes a round in place of the last one.
  using NewRound = FunctionRef<void*()>;

  CommitQueueBase(Engine& engine, WriteGate::Mode mode) : engine_(engine), mode_(mode) {}

  EngineResult<graph::ApplyReply> commit(Build build, NewRound new_round) EXCLUDES(mutex_);

  Engine& engine_;

 private:
  struct Turn;
  using TurnPtr = std::shared_ptr<Turn>;

  void serve(const Turn& server, NewRound new_round) EXCLUDES(mutex_);
  TurnPtr next_turn() EXCLUDES(mutex_);
  void pass_on() EXCLUDES(mutex_);

  const WriteGate::Mode mode_;

  Mutex mutex_;
  std::deque<TurnPtr> waiting_ GUARDED_BY(mutex_);
  // Whether one of the callers is serving the others, or has been called to.
  bool is_served_ GUARDED_BY(mutex_) = false;
};

template <typename Round>
class CommitQueue : private CommitQueueBase {
 public:
  // The mode is one in which the round is alone in the gate.
  explicit CommitQueue(Engine& engine, WriteGate::Mode mode = WriteGate::Mode::kForeground)
      : CommitQueueBase(engine, mode) {}

  template <typename Builder>
  auto commit(Builder&& build) {
    std::optional<Round> own_round;  // for when this caller serves the others
    Round* round = nullptr;
    auto build_here = [&] { return build(*round); };
    return commit_with_value(build_here, [&](auto&& plain) {
      return CommitQueueBase::commit(
          [&](void* current) {
            round = static_cast<Round*>(current);
            return plain();
          },
          [&]() -> void* { return &own_round.emplace(engine_.store(), engine_.shard()); });
    });
  }
};

}  // namespace kelbrant::exec
