// A running port on a free loopback address, with the test methods and reflection.

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "edge/server.h"

namespace kelbrant::edge {

// Raw clients answer no pings, and a loaded machine must not look like a stalled caller.
inline constexpr Timeouts kEndlessPatience{.opening = std::chrono::hours(1),
                                           .ping_interval = std::chrono::hours(1)};

class TestPort {
 public:
  // The routes are served too. A gate among the options replaces that of the test methods.
  explicit TestPort(ServerOptions options = {}, Routes routes = {},
                    Timeouts timeouts = kEndlessPatience);

  const std::string& address() const { return address_; }
  RpcMetricsSnapshot metrics() const { return metrics_->snapshot(); }
  void stop() { server_.reset(); }

  // Asks over a connection of its own how many handlers of the test methods are running.
  int open_handlers() const;

 private:
  std::string address_;
  std::shared_ptr<RpcMetrics> metrics_;
  std::unique_ptr<Server> server_;
};

// "/kelbrant.v1.PortTest/Echo" for "Echo"; a whole path stays as it is.
std::string test_path(std::string_view method);

// A message with its prefix.
Bytes framed(ByteView message, uint8_t flag = 0);

}  // namespace kelbrant::edge
