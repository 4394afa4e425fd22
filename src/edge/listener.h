// A bound TCP port that is not served yet. A node binds first, so that a busy address stops it
// before anything has started, and serves last; callers that come in between wait in the backlog.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "edge/runtime/socket.h"

namespace kelbrant::edge {

// "127.0.0.1:50051" or "[::1]:50051", never a name.
inline bool is_socket_address(std::string_view text) { return Socket::is_address(text); }

class Listener {
 public:
  // Port 0 asks for any free one.
  static kelbrant::Result<Listener> bind(std::string_view address);

  // In the same form, with the port that was given out.
  const std::string& address() const { return address_; }

 private:
  friend class PageServer;
  friend class Server;

  Listener(Socket socket, std::string address)
      : socket_(std::move(socket)), address_(std::move(address)) {}

  Socket socket_;
  std::string address_;
};

}  // namespace kelbrant::edge
