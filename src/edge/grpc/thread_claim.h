// A call's right to a worker thread, for its gate or its handler.
//
// The port promises no more threads than it has, so whoever is granted one gets it at once. Callers
// share them as they share memory (base/ledger.h): each may have as many as are then still free.
// Further calls wait here, where they hold neither a thread nor a turn to compute.

#pragma once

#include <memory>
#include <optional>

#include "base/ledger.h"
#include "edge/grpc/caller.h"
#include "edge/runtime/quota.h"

namespace kelbrant::edge {

// Used only on the loop, and released there before it is destroyed.
class ThreadClaim {
 public:
  ThreadClaim(Caller& caller, Actor& owner)
      : caller_(caller), owner_(owner), working_(caller.working, owner) {}

  // Asks for a thread on this account. If there is none yet, the owner is woken when it should ask
  // again.
  bool ask(const std::shared_ptr<Account>& threads);

  // Whether the call is worked on, with its thread or, after `leave`, by others.
  bool granted() const { return granted_; }

  // Gives back the thread. The call still counts as one of its connection that is worked on.
  void leave() { thread_.reset(); }

  // Whether the account has all the threads that it may have now.
  bool is_in_line() const { return thread_ && !granted_; }

  // Gives back the thread, or the place in line for one.
  void release();

 private:
  Caller& caller_;
  Actor& owner_;
  Claim working_;
  std::optional<Loan> thread_;
  bool granted_ = false;
};

}  // namespace kelbrant::edge
