// The memory that queries may fill with rows. Whatever grows with their number is counted here, if
// only roughly, so that a query which wants too much gets an error, and the node goes on.

#pragma once

#include <cstdint>
#include <utility>

#include "exec/error.h"

namespace kelbrant::exec {

class QueryMemory {
 public:
  // What one query may keep at a time: an eighth of what the process means to use. An answer takes
  // about twice as much again on its way to the caller. All queries share two such parts.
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
  // For what is kept only for a moment.
  Result<> check_room(uint64_t bytes) {
    Result<> taken = take(bytes);
    give_back(bytes);
    return taken;
  }

 private:
  // Every query has so much, also when others have taken all there is to share.
  static constexpr uint64_t kOwn = 256 << 10;

  Result<> reserve();

  uint64_t limit_ = 0;
  uint64_t taken_ = 0;
  uint64_t reserved_ = kOwn;  // what is more than that is taken from all queries
};

// What one operator keeps, until it forgets its rows or ends.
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

  // All of it from the same query, which outlives this.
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
