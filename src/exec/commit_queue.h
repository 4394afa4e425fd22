// Group commit: many callers share one hold of the write gate, and with it one sync of the log.
//
// Commits run in rounds, on a thread of the queue. It builds the batches of all who wait, one after
// another, and proposes them before it waits for any. The store does not show the earlier batches
// of the round yet, so numbers that must be unique are counted in the `Round`, an object that is
// made when the round begins.
//
//   struct Turns {
//     std::unordered_map<Uuid16, uint64_t> next_seq;
//   };
//   CommitQueue<Turns> turns(engine);
//   turns.add(group, [turn](Turns& round, Batch& batch) { return turn->build(round, batch); },
//             [turn](const Result<>& committed) { turn->answer(committed); });
//
// Where more callers wait than a round has room for, their groups take turns.
//
// If a builder fails, or its batch fails the preflight, the round ends, and the callers behind it
// get a new `Round`: nothing has to be undone, and no number is skipped.

#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/fair_queue.h"
#include "base/threads/mutex.h"
#include "base/threads/short_wait.h"
#include "base/threads/thread.h"
#include "exec/engine.h"

namespace kelbrant::exec {

// The batches of a round. Others wait until all are on the disk.
class CommitRun {
 public:
  // Called when the batch is durable and can be read, or has failed. It must not block.
  using Done = std::move_only_function<void(Result<>)>;

  // Background work that keeps a client waiting goes on later, but does a little each time.
  bool has_room(bool keeps_client_waiting) const;

  void add(pb::EffectsBatch batch, Done done);

  std::span<const pb::EffectsBatch> entries() const { return entries_; }
  void answer(std::span<const Result<graph::ApplyReply>> outcomes);

 private:
  std::vector<pb::EffectsBatch> entries_;   // of the log; small batches may share one
  std::vector<std::vector<Done>> waiting_;  // for each entry
  size_t size_ = 0;                         // in batches
  uint64_t bytes_ = 0;
  uint64_t joined_ = 0;  // bytes of the last entry, if others may join it
};

template <typename Round>
class CommitQueue {
 public:
  // Called once, on the queue's thread. It may add nothing, if there is nothing to commit any more.
  using Build = std::move_only_function<Result<>(Round&, Batch&)>;
  using Done = CommitRun::Done;

  explicit CommitQueue(Engine& engine, CommitMode mode = CommitMode::kForeground)
      : engine_(engine), mode_(mode), thread_("kelbrant-commit", [this] { run(); }) {}

  // Drops what waits.
  ~CommitQueue() {
    {
      const MutexLock lock(mutex_);
      is_stopping_ = true;
    }
    filled_.notify_one();
  }

  void add(std::string_view group, Build build, Done done) EXCLUDES(mutex_) {
    {
      const MutexLock lock(mutex_);
      waiting_.push(graph::payer_of(group), {std::move(build), std::move(done)});
      has_waiting_ = true;
    }
    filled_.notify_one();
  }

  // Waits for the answer.
  Result<> commit(std::string_view group, Build build) {
    std::promise<Result<>> promise;
    auto answer = promise.get_future();
    add(group, std::move(build), [promise = std::move(promise)](Result<> committed) mutable {
      promise.set_value(std::move(committed));
    });
    return answer.get();
  }

 private:
  struct Commit {
    Build build;
    Done done;
  };

  void run() {
    while (await_commits()) serve();
  }

  // False if the queue is to stop.
  bool await_commits() EXCLUDES(mutex_) {
    const ShortWait wait;
    wait.poll([this] { return has_waiting_.load(); });
    const MutexLock lock(mutex_);
    while (waiting_.empty() && !is_stopping_) filled_.wait(mutex_);
    return !is_stopping_;
  }

  std::optional<Commit> next_commit() EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    if (waiting_.empty()) return std::nullopt;
    Commit next = waiting_.pop();
    has_waiting_ = !waiting_.empty();
    return next;
  }

  void serve() {
    CommitRun run;
    const auto build = [&]() -> Result<std::span<const pb::EffectsBatch>> {
      rivize::Txn txn = engine_.store().begin();
      Round round;
      const auto take = [&](Commit& commit) -> Result<> {
        Batch built(engine_.at(txn));
        TRY(commit.build(round, built));
        if (std::optional<pb::EffectsBatch> batch = built.take()) {
          TRY(engine_.preflight(*batch));
          run.add(*std::move(batch), std::move(commit.done));
        } else {
          commit.done({});
        }
        return {};
      };
      while (run.has_room(mode_ == CommitMode::kBackground && engine_.has_waiting_client())) {
        std::optional<Commit> commit = next_commit();
        if (!commit) break;
        if (const auto taken = take(*commit); !taken) {
          commit->done(fail(taken.error()));
          break;
        }
      }
      return run.entries();
    };
    const auto outcomes = engine_.commit_run(mode_, build);
    if (outcomes) return run.answer(*outcomes);
    // This node cannot commit now.
    while (auto commit = next_commit()) commit->done(fail(outcomes.error()));
  }

  Engine& engine_;
  const CommitMode mode_;

  Mutex mutex_;
  CondVar filled_;
  FairQueue<Commit> waiting_ GUARDED_BY(mutex_);
  std::atomic<bool> has_waiting_ = false;  // changed under the mutex
  bool is_stopping_ GUARDED_BY(mutex_) = false;

  Thread thread_;
};

}  // namespace kelbrant::exec
