// A thread that does nothing but accept connections, so that nothing a peer does can hold it up.

#pragma once

#include <functional>
#include <memory>

#include "edge/runtime/event_loop.h"
#include "edge/runtime/socket.h"

namespace kelbrant::edge {

class Acceptor {
 public:
  // While there is no room, callers wait in the backlog.
  Acceptor(Socket listening, std::function<bool()> has_room,
           std::function<void(Socket)> on_connection);
  ~Acceptor();

 private:
  void accept_waiting();

  const Socket listening_;
  const std::function<bool()> has_room_;
  const std::function<void(Socket)> on_connection_;
  EventLoop loop_{"kelbrant-accept"};
  Timer pause_{loop_, [this] { accept_waiting(); }};
  std::unique_ptr<SocketWatch> watch_;
};

}  // namespace kelbrant::edge
