// Limits how many calls wait for a model at once: each blocks a thread of the port, and other calls
// need some too. One caller alone can have 64, and never all.

#pragma once

#include <memory>
#include <string>

#include "base/ledger.h"
#include "base/threads/computing_turn.h"

namespace kelbrant::service {

class CallSlots {
 public:
  using Slot = std::unique_ptr<const Loan>;

  // Null if the caller can have no more now.
  Slot take() {
    const std::string caller(ComputingTurn::caller());
    auto slot = std::make_unique<const Loan>(slots_->account(caller), 1, [] {});
    return slot->is_granted() ? std::move(slot) : nullptr;
  }

 private:
  const std::shared_ptr<Ledger> slots_ = std::make_shared<Ledger>(128);
};

}  // namespace kelbrant::service
