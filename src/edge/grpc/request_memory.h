// Counts what a handler keeps for its call on the account of the caller (base/ledger.h): above all
// its decoded requests, which can be a hundred times their size on the wire.

#pragma once

#include <cstddef>
#include <optional>

#include "base/ledger.h"
#include "edge/call.h"
#include "wire/memory_budget.h"

namespace kelbrant::edge {

// It belongs to the thread that runs the handler.
class RequestMemory final : public wire::MemoryBudget {
 public:
  explicit RequestMemory(Call& call) : call_(call) {}

  // A message was read, and what was decoded from the one before is gone. `lent`: what the loan for
  // the message has for decoding it.
  void begin_message(uint64_t lent);

  // Until `release`.
  bool keep(uint64_t bytes);

  void release() { held_.reset(); }

 private:
  bool grant(size_t bytes) override;

  Call& call_;
  std::optional<Holding> held_;  // once there is something to count
  uint64_t lent_ = 0;
  uint64_t decoded_ = 0;  // beyond what was lent
};

}  // namespace kelbrant::edge
