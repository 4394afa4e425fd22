// Counts what queries keep in memory, so that one which needs too much gets an error before the
// node runs out of it. Only what grows with the number of rows counts, and that roughly.

#pragma once

#include <cstdint>
#include <memory>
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
    return *this;
  }

  Result<> take(uint64_t bytes) {
    if (!own_.take(bytes)) return fail(refusal(bytes));
    held_ += bytes;
    return {};
  }
  void give_back(uint64_t bytes) {
    own_.give_back(bytes);
    held_ -= bytes;
  }
  void clear() { give_back(held_); }
  uint64_t held() const { return held_; }

 private:
  Error refusal(uint64_t bytes) const;

  std::shared_ptr<Account> account_;
  Holding own_;
  uint64_t held_ = 0;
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
