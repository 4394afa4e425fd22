// The lock for the writers of a shard: what a builder has read inside it still holds when its batch
// is proposed. Exclusive writers go before shared ones, and clients before background work. But a
// mode that was overtaken `kMostOvertaking` times while one of its writers waited goes next, so
// that no stream of writers keeps others out.
//
// A script may compute for long before it commits. Others do not wait for that: after a moment they
// overtake it and enter the gate, and `ScriptHold::secure` tells the script.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/threads/mutex.h"

namespace kelbrant::exec {

class WriteGate {
 public:
  using Duration = std::chrono::steady_clock::duration;

  // In the order in which those who wait enter.
  enum class Mode : uint8_t {
    kForeground,  // exclusive
    kBackground,  // exclusive
    kShared,      // together with others of this mode
  };
  static constexpr uint32_t kMostOvertaking = 8;

  // Holds the gate as long as it lives.
  class Hold {
   public:
    Hold(WriteGate& gate, Mode mode) : gate_(gate), mode_(mode) { gate.enter(mode); }
    ~Hold() { gate_.leave(mode_); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    WriteGate& gate_;
    const Mode mode_;
  };

  // How long other writers wait for a script that computes. `kLongPatience` is for a script that
  // was overtaken again and again by writers of the same records. A writer that has waited that
  // long in all gives each further script only `kPatience`.
  static constexpr Duration kPatience = std::chrono::milliseconds(20);
  static constexpr Duration kLongPatience = std::chrono::milliseconds(300);

  // Holds the gate for a script, like a foreground writer, until other writers overtake it.
  class ScriptHold {
   public:
    explicit ScriptHold(WriteGate& gate) : gate_(gate) { gate.enter(*this, kPatience); }
    ~ScriptHold() { gate_.leave(*this); }
    ScriptHold(const ScriptHold&) = delete;
    ScriptHold& operator=(const ScriptHold&) = delete;

    // Before a commit: from now on the script cannot be overtaken. False if it was: another writer
    // may have changed what it has read.
    [[nodiscard]] bool secure() { return gate_.secure(*this); }

    // Leaves and enters again, behind all who wait now.
    void renew(Duration patience = kPatience) {
      gate_.leave(*this);
      gate_.let_others_in();
      gate_.enter(*this, patience);
    }

   private:
    friend class WriteGate;

    WriteGate& gate_;
    bool is_inside_ = false;  // guarded by the gate's mutex, like the others
    std::chrono::steady_clock::time_point entered_;
    Duration patience_{};
  };

 private:
  using Time = std::chrono::steady_clock::time_point;

  void enter(Mode mode) EXCLUDES(mutex_);
  void leave(Mode mode) EXCLUDES(mutex_);
  void enter(ScriptHold& script, Duration patience) EXCLUDES(mutex_);
  void leave(ScriptHold& script) EXCLUDES(mutex_);
  bool secure(ScriptHold& script) EXCLUDES(mutex_);
  void let_others_in() EXCLUDES(mutex_);

  void wait_for_turn(Mode mode) REQUIRES(mutex_);
  bool is_free_for(Mode mode) const REQUIRES(mutex_);
  Mode next() const REQUIRES(mutex_);
  uint32_t all_waiting() const REQUIRES(mutex_);
  void wait(std::optional<Time>& since) REQUIRES(mutex_);

  Mutex mutex_;
  CondVar changed_;
  uint32_t shared_ GUARDED_BY(mutex_) = 0;
  bool exclusive_ GUARDED_BY(mutex_) = false;
  // The script inside, if it may be overtaken.
  ScriptHold* script_ GUARDED_BY(mutex_) = nullptr;
  struct Queue {
    uint32_t waiting = 0;
    uint32_t overtaken = 0;  // how often, since one of this mode last entered
  };
  std::array<Queue, 3> queues_ GUARDED_BY(mutex_){};  // by mode
  uint64_t entries_ GUARDED_BY(mutex_) = 0;           // so far
};

}  // namespace kelbrant::exec
