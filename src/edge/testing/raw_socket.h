// A client that sends exactly the bytes it is given. Waiting longer than any test should ends the
// test program.

#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace kelbrant::edge {

class RawSocket {
 public:
  // "127.0.0.1:PORT"
  explicit RawSocket(const std::string& address);
  RawSocket(const RawSocket&) = delete;
  ~RawSocket();

  // False if the server has closed.
  bool send(ByteView bytes);

  // As much as is taken until the server has taken nothing for a moment.
  size_t send_until_stalled(ByteView bytes);

  void end_output();

  // These give less if the server closes first.
  Bytes read(size_t size);
  Bytes read_through(std::string_view end);
  Bytes read_to_end() { return read(Bytes::npos); }

 private:
  bool fill();
  Bytes take(size_t size);

  int fd_;
  Bytes buffer_;
};

}  // namespace kelbrant::edge
