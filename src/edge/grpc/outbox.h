// Replies on their way out, as the bytes of a response body. Large ones are moved in and copied
// only once, into the connection's output; small ones are packed together.

#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/bytes.h"

namespace kelbrant::edge {

class Outbox {
 public:
  size_t size() const { return size_; }

  // Adds a message with its prefix.
  void push_message(uint8_t flag, Bytes message);

  void push_bytes(Bytes bytes);

  // Adds all of an outbox from which nothing has been taken, and empties it.
  void splice(Outbox& other);

  // Moves this many bytes from the front to the end of `out`.
  void take(size_t count, Bytes& out);

 private:
  std::vector<Bytes> pieces_;
  size_t taken_of_first_ = 0;
  size_t size_ = 0;
};

}  // namespace kelbrant::edge
