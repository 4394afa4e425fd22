// Lets scripts that compute for long take turns. Each needs a thread of its own, and hundreds of
// them would leave little of the processors to other callers, whose calls mostly take milliseconds.

#pragma once

#include <chrono>
#include <memory>
#include <semaphore>
#include <stop_token>

#include "base/ledger.h"
#include "exec/error.h"

namespace kelbrant::exec {

// That of one script, on its thread. The script must hold nothing that others wait for.
class ComputingTurn {
 public:
  explicit ComputingTurn(const std::shared_ptr<Account>& caller);

  // To be called now and then. Once the script has computed for a while, it needs a turn until it
  // ends, and waits while its caller has as many as there are processors.
  Result<> go_on(const std::stop_token& caller);

 private:
  const std::shared_ptr<Account> processors_;
  const std::chrono::nanoseconds begun_;
  std::binary_semaphore granted_{0};
  std::unique_ptr<Loan> turn_;
};

}  // namespace kelbrant::exec
