// Pings the peer of an HTTP/2 connection, and gives up on it if the answer does not come.
//
// On a slow link a ping, or its answer, queues behind messages, so the wait goes on for as long as
// data ahead of either keeps moving. It also goes on while the peer has no calls: a blocking client
// answers pings only during its next call, and TCP detects dead peers. From that call on, the peer
// has the whole time to answer.

#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "edge/runtime/event_loop.h"
#include "edge/transport/connection.h"

namespace kelbrant::edge {

class KeepAlive {
 public:
  KeepAlive(Connection& connection, std::function<void()> send_ping, std::function<bool()> is_idle,
            std::function<void()> give_up);

  void on_answer();
  // The peer had no calls before this one.
  void on_first_call() { has_just_called_ = true; }
  void on_request_bytes(size_t count) { received_ += count; }

 private:
  void on_time();
  uint64_t bulk_moved() const;

  Connection& connection_;
  const std::function<void()> send_ping_;
  const std::function<bool()> is_idle_;
  const std::function<void()> give_up_;
  Timer timer_;
  std::optional<Instant> pinged_at_;
  uint64_t ping_position_ = 0;  // in the connection's output
  uint64_t received_ = 0;
  uint64_t moved_before_ = 0;
  bool has_just_called_ = false;
};

}  // namespace kelbrant::edge
