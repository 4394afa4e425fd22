// Counts what queries keep in memory, so that one which needs too much gets an error before the
// node runs out of it. Only what grows with the number of rows counts, and that roughly.

#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <utility>

#include "base/ledger.h"
#include "exec/error.h"

namespace kelbrant::exec {

// What one query keeps. It belongs to the account of its caller (storage/budget.h); without one, to
// that of the thread.
class QueryMemory {
 public:
  QueryMemory() : QueryMemory(nullptr) {}
  explicit QueryMemory(std::shared_ptr<Account> account);
  QueryMemory(QueryMemory&& other) noexcept : QueryMemory() { *this = std::move(other); }
  QueryMemory& operator=(QueryMemory&& other) noexcept {
    std::swap(account_, other.account_);
    std::swap(own_, other.own_);
    std::swap(held_, other.held_);
    std::swap(loan_, other.loan_);
    std::swap(lent_, other.lent_);
    std::swap(lacks_room_, other.lacks_room_);
    return *this;
  }

  Result<> take(uint64_t bytes) {
    const uint64_t more = beyond_loan(held_ + bytes) - beyond_loan(held_);
    if (!own_.take(more)) return refuse(bytes);
    held_ += bytes;
    return {};
  }
  void give_back(uint64_t bytes) {
    own_.give_back(beyond_loan(held_) - beyond_loan(held_ - bytes));
    held_ -= bytes;
  }
  void clear() { give_back(held_); }
  uint64_t held() const { return held_; }

  // For a query that was refused memory only because others had it, and can begin anew. Gives back
  // all, and waits until there is enough for nearly all queries. False if there is no use in that.
  bool await_room(const std::stop_token& caller);

  // Once only little is kept of what was waited for: lets others have the rest.
  void return_loan();

 private:
  uint64_t beyond_loan(uint64_t bytes) const { return bytes > lent_ ? bytes - lent_ : 0; }
  // What every query can have if it waits for others.
  uint64_t most_for_one() const;
  Result<> refuse(uint64_t bytes);

  std::shared_ptr<Account> account_;
  Holding own_;
  uint64_t held_ = 0;
  std::unique_ptr<Loan> loan_;  // for what `await_room` has waited for
  uint64_t lent_ = 0;
  bool lacks_room_ = false;  // it was refused what it could have if others had less
};

// What one operator has taken. Given back when it drops its rows or is destroyed.
class KeptMemory {
 public:
  KeptMemory() = default;
  ~KeptMemory() { clear(); }
  KeptMemory(KeptMemory&& other) noexcept { *this = std::move(other); }
  KeptMemory& operator=(KeptMemory&& other) noexcept {
    std::swap(memory_, other.memory_);
    std::swap(bytes_, other.bytes_);
    return *this;
  }

  // `memory` is the same in every call, and outlives this object.
  Result<> add(QueryMemory& memory, uint64_t bytes) {
    TRY(memory.take(bytes));
    memory_ = &memory;
    bytes_ += bytes;
    return {};
  }
  void give_back(uint64_t bytes) {
    memory_->give_back(bytes);
    bytes_ -= bytes;
  }
  void clear() {
    if (bytes_ > 0) give_back(bytes_);
  }
  uint64_t bytes() const { return bytes_; }

 private:
  QueryMemory* memory_ = nullptr;
  uint64_t bytes_ = 0;
};

}  // namespace kelbrant::exec
