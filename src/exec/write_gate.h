// Says which commits of a shard may run at the same time, so that what a builder has read still
// holds when its batch is proposed. Whoever waits to write alone goes before those who share, and
// clients go before background work.
//
// A script may compute for long before it has anything to commit. The others do not wait for that:
// after a moment they overtake it, and it is told before it commits.

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "base/threads/mutex.h"

namespace kelbrant::exec {

class WriteGate {
 public:
  using Duration = std::chrono::steady_clock::duration;

  enum class Mode : uint8_t {
    kForeground,  // alone; waits only for those who are in
    kBackground,  // alone; lets every waiting foreground writer go first
    kShared,      // with others of this mode; lets every writer that waits to be alone go first
  };

  // A place inside the gate, until it is dropped.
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

  // How long others wait for a script that computes. The long patience is for one that was
  // overtaken again and again by those who change the same records; whoever has waited that long
  // already, behind whomever, has only the short one left.
  static constexpr Duration kPatience = std::chrono::milliseconds(20);
  static constexpr Duration kLongPatience = std::chrono::milliseconds(300);

  // The place of a script, as that of a foreground writer until it is overtaken.
  class ScriptHold {
   public:
    explicit ScriptHold(WriteGate& gate) : gate_(gate) { gate.enter(*this, kPatience); }
    ~ScriptHold() { gate_.leave(*this); }
    ScriptHold(const ScriptHold&) = delete;
    ScriptHold& operator=(const ScriptHold&) = delete;

    // Before a commit: from now on the others wait. False if somebody was inside since the script
    // entered, and may have changed what it has read.
    [[nodiscard]] bool secure() { return gate_.secure(*this); }

    // Enters anew, behind all who wait now.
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

  void enter_alone() REQUIRES(mutex_);
  void wait(std::optional<Time>& since) REQUIRES(mutex_);

  Mutex mutex_;
  CondVar changed_;
  uint32_t shared_ GUARDED_BY(mutex_) = 0;
  bool exclusive_ GUARDED_BY(mutex_) = false;
  // The one who is alone, if it may be overtaken.
  ScriptHold* script_ GUARDED_BY(mutex_) = nullptr;
  uint32_t foreground_waiting_ GUARDED_BY(mutex_) = 0;
  uint32_t background_waiting_ GUARDED_BY(mutex_) = 0;
  uint32_t shared_waiting_ GUARDED_BY(mutex_) = 0;
  uint64_t entries_ GUARDED_BY(mutex_) = 0;  // so far
};

}  // namespace kelbrant::exec
