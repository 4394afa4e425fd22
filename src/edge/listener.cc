#include "edge/listener.h"

#include <fmt/core.h>

namespace kelbrant::edge {

ServeError ServeError::bind(std::string_view address, std::string_view reason) {
  return {Kind::kBind, fmt::format("failed to bind {}: {}", address, reason)};
}

ServeResult<Listener> Listener::bind(std::string_view address) {
  IoResult<Socket> socket = Socket::listen(address);
  if (!socket) return fail(ServeError::bind(address, socket.error().message()));
  std::string bound =
      fmt::format("{}:{}", address.substr(0, address.rfind(':')), socket->local_port());
  return Listener(std::move(*socket), std::move(bound));
}

}  // namespace kelbrant::edge
