// Group commit: many callers share one hold of the write gate, and with it one sync of the log.
//
// Commits run in rounds. One of the waiting callers serves all: it builds their batches one after
// another, and proposes them before it waits for any. The store does not show the earlier batches
// of the round yet, so numbers that must be unique are counted in the `Round`, an object that is
// made from the store and the shard when the round begins.
//
//   struct Turns {
//     Turns(const storage::Store& store, uint32_t shard);
//     std::unordered_map<Uuid16, uint64_t> next_seq;
//   };
//   CommitQueue<Turns> turns(engine);
//   auto added = TRY(turns.commit(group, [&](Turns& round) { return add_turn(round, request); }));
//
// Where more callers wait than a round has room for, their groups take turns.
//
// A builder returns a batch, or a batch and a value (batch_builder.h). If it fails, or its batch
// fails the preflight, the round ends, and the callers behind it get a new `Round`: nothing has to
// be undone, and no number is skipped.

#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "base/fair_queue.h"
#include "base/threads/mutex.h"
#include "exec/engine.h"

namespace kelbrant::exec {

class CommitQueueBase {
 protected:
  using Build = FunctionRef<Result<pb::EffectsBatch>(void* round)>;
  // Makes the `Round` of a new round.
  using NewRound = FunctionRef<void*()>;

  CommitQueueBase(Engine& engine, WriteGate::Mode mode) : engine_(engine), mode_(mode) {}

  Result<graph::ApplyReply> commit(std::string_view group, Build build, NewRound new_round)
      EXCLUDES(mutex_);

  Engine& engine_;

 private:
  struct Turn;
  using TurnPtr = std::shared_ptr<Turn>;

  void serve(const TurnPtr& own, NewRound new_round) EXCLUDES(mutex_);
  TurnPtr next_turn() EXCLUDES(mutex_);
  void pass_on() EXCLUDES(mutex_);

  const WriteGate::Mode mode_;

  Mutex mutex_;
  FairQueue<TurnPtr> waiting_ GUARDED_BY(mutex_);
  // Whether a caller is serving the queue, or has been woken to do so.
  bool is_served_ GUARDED_BY(mutex_) = false;
};

template <typename Round>
class CommitQueue : private CommitQueueBase {
 public:
  explicit CommitQueue(Engine& engine, WriteGate::Mode mode = WriteGate::Mode::kForeground)
      : CommitQueueBase(engine, mode) {}

  template <typename Builder>
  auto commit(std::string_view group, Builder&& build) {
    std::optional<Round> own_round;  // for when this caller serves the others
    Round* round = nullptr;
    auto build_here = [&] { return build(*round); };
    return commit_with_value(build_here, [&](auto&& plain) {
      return CommitQueueBase::commit(
          group,
          [&](void* current) {
            round = static_cast<Round*>(current);
            return plain();
          },
          [&]() -> void* { return &own_round.emplace(engine_.store(), engine_.shard()); });
    });
  }
};

}  // namespace kelbrant::exec
