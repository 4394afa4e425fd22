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

  Result<> take(uint64_t bytes) { return held_.take(bytes) ? Result<>() : refuse(bytes); }
  void give_back(uint64_t bytes) { held_.give_back(bytes); }
  void clear() { held_.give_back(held_.held()); }

 private:
  Result<> refuse(uint64_t bytes) const;

  Holding held_;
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
