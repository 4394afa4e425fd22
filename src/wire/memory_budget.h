// Limits the memory that decoding takes, for input that may be hostile: two bytes can announce a
// record of hundreds, so the budget is asked before memory is allocated.

#pragma once

#include <cstddef>
#include <utility>

#include "wire/codec.h"

namespace kelbrant::wire {

class MemoryBudget {
 public:
  // False if the bytes are not to be had; the decoding then fails.
  bool take(size_t bytes) {
    exhausted_ = exhausted_ || !grant(bytes);
    return !exhausted_;
  }

  bool exhausted() const { return exhausted_; }

 protected:
  ~MemoryBudget() = default;

 private:
  virtual bool grant(size_t bytes) = 0;

  bool exhausted_ = false;
};

namespace untyped {
Result<> merge(const MessageType& type, void* record, ByteView bytes, MemoryBudget* budget);
}

// Counts lists, maps and the messages of oneofs. The rest is no larger than the bytes themselves.
template <Message M>
Result<M> decode(ByteView bytes, MemoryBudget& budget) {
  Result<M> record;
  if (auto merged = untyped::merge(M::kType, &*record, bytes, &budget); !merged) [[unlikely]] {
    record = fail(std::move(merged).error());
  }
  return record;
}

}  // namespace kelbrant::wire
