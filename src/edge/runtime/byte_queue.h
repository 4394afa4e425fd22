// Bytes that are added at the back and taken from the front. An empty queue holds no memory.

#pragma once

#include <cstddef>

#include "base/bytes.h"

namespace kelbrant::edge {

class ByteQueue {
 public:
  // Valid until the queue changes.
  ByteView view() const { return ByteView(bytes_).substr(start_); }
  size_t size() const { return bytes_.size() - start_; }
  bool empty() const { return bytes_.empty(); }

  void push(ByteView bytes) { bytes_.append(bytes); }

  void pop(size_t count) {
    start_ += count;
    if (start_ <= size()) return;
    Bytes(view()).swap(bytes_);
    start_ = 0;
  }

 private:
  Bytes bytes_;
  size_t start_ = 0;
};

}  // namespace kelbrant::edge
