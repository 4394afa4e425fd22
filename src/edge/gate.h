// The place of authorization: a gate decides on a call when its headers have arrived, before any
// of its messages is read and whether or not its method exists.

#pragma once

#include <functional>
#include <string_view>

#include "edge/call.h"
#include "edge/status.h"

namespace kelbrant::edge {

// What a gate attaches to a call whose right may end. A streaming call is asked every second or so,
// for as long as it is open, and ended with the first refusal. It may block.
struct Lease {
  std::function<Result<>()> check;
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
