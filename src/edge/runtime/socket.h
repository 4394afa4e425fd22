// A TCP socket that never blocks, closed when it is destroyed.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/files/file.h"

namespace kelbrant::edge {

class Socket {
 public:
  Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  ~Socket();

  // "IPv4:port" or "[IPv6]:port"
  static bool is_address(std::string_view text);
  static IoResult<Socket> listen(std::string_view address);

  // The next waiting connection, set up for serving; nothing if none is waiting.
  IoResult<std::optional<Socket>> accept() const;

  // The bytes moved, which may be none for now; nothing once the connection has ended.
  std::optional<size_t> receive(std::span<char> buffer) const;
  std::optional<size_t> send(ByteView bytes) const;

  void end_output() const;

  // Whether the peer has ended its output, even if some of that is still unread.
  bool peer_has_left() const;

  // The bytes given to `send` that the peer's machine has not confirmed.
  size_t undelivered() const;

  uint16_t local_port() const;
  int fd() const { return fd_; }

 private:
  explicit Socket(int fd) : fd_(fd) {}
  void set_option(int level, int name, int value) const;

  int fd_;
};

}  // namespace kelbrant::edge
