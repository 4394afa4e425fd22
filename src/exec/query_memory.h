// Limits the memory of queries. What grows with the number of rows is counted here, if only
// roughly, so that a query which needs too much gets an error before the node runs out of memory.

#pragma once

#include <cstdint>
#include <utility>

#include "exec/error.h"

namespace kelbrant::exec {

class QueryMemory {
 public:
  // What one query may keep at a time: an eighth of the process's memory budget. An answer takes
  // about twice as much again on its way to the caller. All queries together may keep twice the
  // limit.
  static uint64_t default_limit();

  QueryMemory() : QueryMemory(default_limit()) {}
  explicit QueryMemory(uint64_t limit) : limit_(limit) {}
  ~QueryMemory();
  QueryMemory(QueryMemory&& other) noexcept { *this = std::move(other); }
  QueryMemory& operator=(QueryMemory&& other) noexcept {
    std::swap(limit_, other.limit_);
    std::swap(taken_, other.taken_);
    std::swap(reserved_, other.reserved_);
    return *this;
  }

  Result<> take(uint64_t bytes) {
    taken_ += bytes;
    return taken_ <= reserved_ ? Result<>() : reserve();
  }
  void give_back(uint64_t bytes) { taken_ -= bytes; }
  void clear() { taken_ = 0; }

 private:
  // Every query has this much of its own, even when others have taken all of the shared memory.
  static constexpr uint64_t kOwn = 256 << 10;

  Result<> reserve();

  uint64_t limit_ = 0;
  uint64_t taken_ = 0;
  uint64_t reserved_ = kOwn;  // beyond `kOwn`, from the shared memory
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
    memory_ = &memory;
    bytes_ += bytes;
    return memory.take(bytes);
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
