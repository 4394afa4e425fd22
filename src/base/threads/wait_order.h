// The order in which threads wait for each other, so that no two ever wait for one another: whoever
// is inside one of these waits only for what stands below it.
//
//   const WaitOrder::Inside inside(Wait::kWriteGate);  // from where the thread waits for it
//   WaitOrder::check(Wait::kOtherNode);                // where it only waits for an answer
//
// A test ends at the first thread that breaks the order. A call has its memory and its thread
// before all this, and waits for them without a thread (edge/server.h).

#pragma once

#include <cstdint>
#include <utility>

namespace kelbrant {

enum class Wait : uint8_t {
  kNone,
  kPlace,      // among `Slots`, as those to compute
  kOtherNode,  // its answer, for which that one asks no further node
  kWriteGate,  // of a shard
  kCommit,     // everybody waits for the threads that help with it: they wait for nothing
};

class WaitOrder {
 public:
  static void check(Wait next) {
    if (next <= inside_) [[unlikely]]
      refuse();
  }

  class Inside {
   public:
    explicit Inside(Wait what) : before_((check(what), std::exchange(inside_, what))) {}
    ~Inside() { inside_ = before_; }
    Inside(const Inside&) = delete;
    Inside& operator=(const Inside&) = delete;

   private:
    const Wait before_;
  };

  static inline bool is_enforced = false;  // by the tests, before they start threads

 private:
  static void refuse();

  static constinit thread_local inline Wait inside_ = Wait::kNone;
};

}  // namespace kelbrant
