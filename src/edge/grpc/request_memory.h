// Limits the memory of a port's decoded requests, which can be a hundred times their size on the
// wire.
//
// Small requests are not counted. The others draw on the pools of their connection and of the port.
// When one of these is empty, a single request of the port at a time goes on from a reserve. It
// never waits for memory, so those that wait for the pools or the reserve cannot deadlock.

#pragma once

#include <atomic>
#include <cstddef>

#include "edge/call.h"
#include "wire/memory_budget.h"

namespace kelbrant::edge {

// An amount that threads share without waiting.
class MemoryPool {
 public:
  explicit MemoryPool(size_t capacity) : left_(capacity) {}

  bool try_take(size_t amount) {
    size_t left = left_;
    while (amount <= left) {
      if (left_.compare_exchange_weak(left, left - amount)) return true;
    }
    return false;
  }
  void give_back(size_t amount) { left_ += amount; }

 private:
  std::atomic<size_t> left_;
};

// The port's part.
struct DecodingLimits {
  MemoryPool shared{256 << 20};
  MemoryPool turn{1};  // held by the request that uses the reserve
};

inline constexpr size_t kDecodedBytesPerConnection = 32 << 20;

// One call's part. It belongs to the thread that runs the handler.
class RequestMemory final : public wire::MemoryBudget {
 public:
  RequestMemory(Call& call, MemoryPool& connection, DecodingLimits& port)
      : call_(call), connection_(connection), port_(port) {}

  // Returns the memory, once the decoded request is destroyed.
  void release();

 private:
  bool grant(size_t bytes) override;
  bool take_pooled(size_t bytes);
  bool await(size_t bytes);

  Call& call_;
  MemoryPool& connection_;
  DecodingLimits& port_;
  size_t held_ = 0;
  size_t pooled_ = 0;
  bool has_turn_ = false;
};

}  // namespace kelbrant::edge
