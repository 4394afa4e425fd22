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

// Why a port cannot be served.
class ServeError {
 public:
  enum class Kind { kBind, kTransport };

  static ServeError bind(std::string_view address, std::string_view reason);
  static ServeError transport(std::string reason) { return {Kind::kTransport, std::move(reason)}; }

  Kind kind() const { return kind_; }
  const std::string& message() const { return message_; }

 private:
  ServeError(Kind kind, std::string message) : kind_(kind), message_(std::move(message)) {}

  Kind kind_;
  std::string message_;
};

template <typename T>
using ServeResult = kelbrant::Result<T, ServeError>;

// "127.0.0.1:50051" or "[::1]:50051", never a name.
inline bool is_socket_address(std::string_view text) { return Socket::is_address(text); }

class Listener {
 public:
  // Port 0 asks for any free one.
  static ServeResult<Listener> bind(std::string_view address);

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
