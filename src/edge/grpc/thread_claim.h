// A call's right to a worker thread, for its gate or its handler: within the limit of its
// connection, and within the connection's share if the port is crowded (see `ThreadLimits`).

#pragma once

#include <optional>

#include "edge/grpc/caller.h"
#include "edge/runtime/quota.h"

namespace kelbrant::edge {

// Used only on the loop, and released there before it is destroyed.
class ThreadClaim {
 public:
  enum class Kind { kCall, kStream };
  enum class Answer { kGranted, kWait, kRefused };

  ThreadClaim(Caller& caller, Actor& owner)
      : caller_(caller), working_(caller.working, owner), share_(caller.call_threads, owner) {}

  // After `kWait` the owner is woken when it should ask again.
  Answer ask(Kind kind);
  bool granted() const { return granted_.has_value(); }

  // Gives back the thread, or the place in line for one.
  void release();

 private:
  Caller& caller_;
  Claim working_;
  Claim share_;
  std::optional<Kind> granted_;
};

}  // namespace kelbrant::edge
