// The lock for the writers of a shard: what a builder has read inside it still holds when its batch
// is proposed. Whoever leaves hands it to one of those who wait. Clients go before background work,
// but no more than `kMostOvertaking` of them in a row, and among them the payer who has held it
// least.
//
// How much there is to read or to compute before a commit is up to callers. Others do not wait for
// that: after a moment they overtake whoever is inside and enter the gate, and `LooseHold::secure`
// tells him. Thousands may wait, so only one of them watches the clock for all. And whoever is
// inside computes without waiting for his caller's turn (base/threads/computing_turn.h).

#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/fair_queue.h"
#include "base/threads/mutex.h"
#include "base/threads/wait_order.h"

namespace kelbrant::exec {

class WriteGate {
 public:
  using Duration = std::chrono::steady_clock::duration;

  enum class Mode : uint8_t { kForeground, kBackground };
  static constexpr uint32_t kMostOvertaking = 8;

  // Holds the gate as long as it lives. `payer` is that of the `Writer` (engine.h).
  class Hold {
   public:
    Hold(WriteGate& gate, Mode mode, std::string_view payer = {}) : gate_(gate) {
      gate.enter(mode, payer);
    }
    ~Hold() { gate_.leave(); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    const WaitOrder::Inside inside_{Wait::kWriteGate};
    WriteGate& gate_;
  };

  bool has_waiting_client() EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    return !clients_.empty();
  }

  // How long other writers wait for one who prepares a commit. If they have overtaken him and
  // changed what he has read, he begins another round. Only in the last one do they wait longer,
  // but less for a script, as its caller decides how much it computes.
  static constexpr Duration kPatience = std::chrono::milliseconds(20);
  static constexpr Duration kLastPatience = std::chrono::seconds(2);
  static constexpr Duration kLastPatienceWithScripts = std::chrono::milliseconds(300);
  static constexpr int kRounds = 5;

  // Holds the gate until other writers overtake.
  class LooseHold {
   public:
    LooseHold(WriteGate& gate, Mode mode, std::string_view payer)
        : gate_(gate), mode_(mode), payer_(payer) {
      gate.enter(*this, kPatience);
    }
    ~LooseHold() { gate_.leave(*this); }
    LooseHold(const LooseHold&) = delete;
    LooseHold& operator=(const LooseHold&) = delete;

    // Before a commit: from now on nobody overtakes. False if somebody has: he may have changed
    // what was read before.
    [[nodiscard]] bool secure() {
      secured_.emplace(Wait::kWriteGate);
      return gate_.secure(*this);
    }

    // Leaves and enters again for this round, behind those whose turn it is.
    void renew(int round = 1, Duration last_patience = kLastPatience) {
      gate_.leave(*this);
      secured_.reset();
      gate_.enter(*this, round < kRounds ? kPatience : last_patience);
    }

   private:
    friend class WriteGate;

    WriteGate& gate_;
    const Mode mode_;
    const std::string payer_;
    std::optional<WaitOrder::Inside> secured_;
    bool is_inside_ = false;                       // guarded by the gate's mutex
    std::chrono::steady_clock::time_point until_;  // then others may overtake it
  };

 private:
  struct Waiting {
    const std::string payer;
    std::atomic<bool> is_inside = false;  // set under the mutex
    CondVar called;                       // to enter, or to watch the clock
  };
  using Waiter = Waiting*;

  void enter(Mode mode, std::string_view payer) EXCLUDES(mutex_);
  void leave() EXCLUDES(mutex_);
  void enter(LooseHold& hold, Duration patience) EXCLUDES(mutex_);
  void leave(LooseHold& hold) EXCLUDES(mutex_);
  bool secure(LooseHold& hold) EXCLUDES(mutex_);
  void overtake() REQUIRES(mutex_);
  void watch_clock(CondVar& called) REQUIRES(mutex_);

  void let_in(FairQueue<Waiter>& queue, const std::string& payer) REQUIRES(mutex_);
  void hand_over() REQUIRES(mutex_);

  Mutex mutex_;
  bool is_taken_ GUARDED_BY(mutex_) = false;
  std::string holder_ GUARDED_BY(mutex_);  // the payer
  FairQueue<Waiter>* holders_queue_ GUARDED_BY(mutex_) = nullptr;
  std::chrono::steady_clock::time_point held_since_ GUARDED_BY(mutex_);
  LooseHold* loose_ GUARDED_BY(mutex_) = nullptr;  // the one inside, if it may be overtaken
  FairQueue<Waiter> clients_ GUARDED_BY(mutex_);
  FairQueue<Waiter> background_ GUARDED_BY(mutex_);
  Waiter watcher_ GUARDED_BY(mutex_) = nullptr;
  uint32_t overtaken_ GUARDED_BY(mutex_) = 0;  // how often clients went before background work
};

}  // namespace kelbrant::exec
