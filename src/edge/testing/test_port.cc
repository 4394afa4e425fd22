#include "edge/testing/test_port.h"

#include <utility>

#include "base/testing/test.h"
#include "edge/reflection.h"
#include "edge/testing/port_test_service.h"
#include "edge/testing/raw_http2.h"

namespace kelbrant::edge {

TestPort::TestPort(ServerOptions options, Routes routes, Timeouts timeouts) {
  const std::shared_ptr<const Gate> own_gate = options.gate;
  add_port_test_service(routes, options);
  add_reflection(routes);
  if (own_gate) options.gate = own_gate;
  if (options.io_threads == 0) options.io_threads = 2;
  options.timeouts = timeouts;
  metrics_ = options.metrics;
  Listener listener = must(Listener::bind("127.0.0.1:0"));
  address_ = listener.address();
  server_ = must(Server::start(std::move(listener), std::move(routes), std::move(options)));
}

int TestPort::open_handlers() const {
  const Bytes body = RawHttp2(address_).call("Stats", framed("")).body;
  return std::stoi(body.substr(framed("open ").size()));
}

std::string test_path(std::string_view method) {
  return (method.starts_with('/') ? "" : "/kelbrant.v1.PortTest/") + std::string(method);
}

Bytes framed(ByteView message, uint8_t flag) {
  Bytes bytes(1, static_cast<char>(flag));
  append_be<uint32_t>(bytes, message.size());
  return bytes.append(message);
}

}  // namespace kelbrant::edge
