// Group commit: many callers share one hold of the write gate, and with it one sync of the log.
//
// Commits run in rounds, on a thread of the queue. It builds the batches of all who wait, one after
// another, and proposes them before it waits for any. The store does not show the earlier batches
// of the round yet, so numbers that must be unique are counted in the `Round`, an object that is
// made from the store and the shard when the round begins.
//
//   struct Turns {
//     Turns(const storage::Store& store, uint32_t shard);
//     std::unordered_map<Uuid16, uint64_t> next_seq;
//   };
//   CommitQueue<Turns> turns(engine);
//   turns.add(group, [turn](Turns& round) { return turn->build(round); },
//             [turn](const Result<>& committed) { turn->answer(committed); });
//
// Where more callers wait than a round has room for, their groups take turns.
//
// If a builder fails, or its batch fails the preflight, the round ends, and the callers behind it
// get a new `Round`: nothing has to be undone, and no number is skipped.

#pragma once

#include <atomic>
#include <functional>
#include <future>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/fair_queue.h"
#include "base/threads/mutex.h"
#include "base/threads/short_wait.h"
#include "base/threads/thread.h"
#include "exec/engine.h"

namespace kelbrant::exec {

template <typename Round>
class CommitQueue {
 public:
  // Called once, on the queue's thread; nothing if there is nothing to commit any more.
  using Build = std::move_only_function<Result<std::optional<pb::EffectsBatch>>(Round&)>;
  // Called when the batch is durable and can be read, or has failed. It must not block.
  using Done = std::move_only_function<void(Result<>)>;

  explicit CommitQueue(Engine& engine, WriteGate::Mode mode = WriteGate::Mode::kForeground)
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
      waiting_.push(group, {std::move(build), std::move(done)});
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
    constexpr size_t kMostCommits = 256;
    std::vector<Done> done;
    std::optional<Round> round;
    const auto next = [&]() -> std::optional<Result<pb::EffectsBatch>> {
      while (done.size() < kMostCommits) {
        std::optional<Commit> commit = next_commit();
        if (!commit) break;
        // Only now, since the gate is held.
        if (!round) round.emplace(engine_.store(), engine_.shard());
        auto batch = commit->build(*round);
        if (batch && !*batch) {
          commit->done({});
          continue;
        }
        done.push_back(std::move(commit->done));
        if (!batch) return fail(std::move(batch).error());
        return **std::move(batch);
      }
      return std::nullopt;
    };
    auto answers = engine_.commit_run(next, mode_);
    // The engine may fail before it asks for a batch.
    if (done.empty() && !answers.empty()) {
      while (auto commit = next_commit()) commit->done(fail(answers.front().error()));
    }
    for (size_t i = 0; i < done.size(); ++i) {
      done[i](answers[i] ? Result<>() : fail(std::move(answers[i]).error()));
      done[i] = nullptr;
    }
  }

  Engine& engine_;
  const WriteGate::Mode mode_;

  Mutex mutex_;
  CondVar filled_;
  FairQueue<Commit> waiting_ GUARDED_BY(mutex_);
  std::atomic<bool> has_waiting_ = false;  // changed under the mutex
  bool is_stopping_ GUARDED_BY(mutex_) = false;

  Thread thread_;
};

}  // namespace kelbrant::exec
