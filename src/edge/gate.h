// The place of authorization: a gate decides on a call when its headers have arrived, before any
// of its messages is read and whether or not its method exists.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "edge/call.h"
#include "edge/status.h"

namespace kelbrant::edge {

// Attached by a gate to a call whose authorization can expire or be revoked. While a streaming call
// is open, `check` runs about every second, and its first failure ends the call. It may block.
struct Lease {
  std::function<Result<>()> check;
};

// Attached by a gate: on whose account the call is. All calls with this name share one.
struct Payer {
  std::string name;
};

// Used by many threads at once.
class Gate {
 public:
  virtual ~Gate() = default;

  // Whether calls of this path must pass `admit`. Runs on an I/O thread: it must not block.
  virtual bool guards(std::string_view path) const = 0;

  // Refuses the call with a status, or lets it pass with what it has attached. It may block.
  virtual Result<> admit(Call& call) const = 0;
};

}  // namespace kelbrant::edge
