// Lets scripts that compute for long take turns. Each needs a thread of its own, and hundreds of
// them would leave little of the processors to other callers, whose calls mostly take milliseconds.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <semaphore>
#include <stop_token>
#include <utility>

#include "base/ledger.h"
#include "exec/error.h"

namespace kelbrant::exec {

// That of one script, on its thread. The script must hold nothing that others wait for.
class ComputingTurn {
 public:
  explicit ComputingTurn(std::shared_ptr<Account> caller) : caller_(std::move(caller)) {}

  // To be called now and then. Once the script has computed for a while, it needs a turn until it
  // ends, and waits while its caller has as many as there are processors.
  Result<> go_on(const std::stop_token& caller);

 private:
  const std::shared_ptr<Account> caller_;
  std::optional<std::chrono::nanoseconds> begun_;  // at the first call, since few scripts get there
  std::binary_semaphore granted_{0};
  std::unique_ptr<Loan> turn_;
};

}  // namespace kelbrant::exec
