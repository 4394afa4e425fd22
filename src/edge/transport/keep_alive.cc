#include "edge/transport/keep_alive.h"

#include <algorithm>
#include <utility>

namespace kelbrant::edge {
namespace {

constexpr uint64_t kBulk = 16 << 10;

}  // namespace

KeepAlive::KeepAlive(Connection& connection, std::function<void()> send_ping,
                     std::function<bool()> is_idle, std::function<void()> give_up)
    : connection_(connection),
      send_ping_(std::move(send_ping)),
      is_idle_(std::move(is_idle)),
      give_up_(std::move(give_up)),
      timer_(connection.caller()->loop, [this] { on_time(); }) {
  timer_.set(now() + connection_.timeouts().ping_interval);
}

void KeepAlive::on_answer() {
  if (!pinged_at_) return;
  timer_.set(*std::exchange(pinged_at_, std::nullopt) + connection_.timeouts().ping_interval);
}

void KeepAlive::on_time() {
  if (!pinged_at_) {
    pinged_at_ = now();
    ping_position_ = connection_.bytes_queued();
    has_just_called_ = false;
    send_ping_();
    connection_.schedule();
  } else if (!is_idle_() && !std::exchange(has_just_called_, false) &&
             bulk_moved() < moved_before_ + kBulk) {
    return give_up_();
  }
  moved_before_ = bulk_moved();
  timer_.set(now() + connection_.timeouts().ping_answer);
}

uint64_t KeepAlive::bulk_moved() const {
  return received_ + std::min(connection_.bytes_delivered(), ping_position_);
}

}  // namespace kelbrant::edge
