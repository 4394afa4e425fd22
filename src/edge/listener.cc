#include "edge/listener.h"

#include <fmt/core.h>

namespace kelbrant::edge {

kelbrant::Result<Listener> Listener::bind(std::string_view address) {
  IoResult<Socket> socket = Socket::listen(address);
  if (!socket) return fail(Error(socket.error()).within(fmt::format("failed to bind {}", address)));
  std::string bound =
      fmt::format("{}:{}", address.substr(0, address.rfind(':')), socket->local_port());
  return Listener(std::move(*socket), std::move(bound));
}

}  // namespace kelbrant::edge
