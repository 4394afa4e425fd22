#include "edge/transport/acceptor.h"

#include <chrono>
#include <utility>

namespace kelbrant::edge {
namespace {

// The pause before the next attempt to accept, after a failure (usually a lack of descriptors) and
// while the port has all the connections that it may have.
constexpr std::chrono::milliseconds kPause(20);

}  // namespace

Acceptor::Acceptor(Socket listening, std::function<bool()> has_room,
                   std::function<void(Socket)> on_connection)
    : listening_(std::move(listening)),
      has_room_(std::move(has_room)),
      on_connection_(std::move(on_connection)) {
  loop_.post([this] { accept_waiting(); });
}

Acceptor::~Acceptor() {
  loop_.run_and_wait([this] {
    pause_.clear();
    watch_.reset();
  });
}

void Acceptor::accept_waiting() {
  if (!watch_) {
    auto watch = SocketWatch::create(loop_, listening_, [this](auto) { accept_waiting(); });
    if (!watch) return pause_.set(now() + kPause);
    watch_ = std::move(*watch);
  }
  if (!has_room_()) return pause_.set(now() + kPause);
  IoResult<std::optional<Socket>> socket = listening_.accept();
  if (!socket) return pause_.set(now() + kPause);
  if (*socket) on_connection_(std::move(**socket));
  watch_->await(SocketWatch::Event::kReadable);
}

}  // namespace kelbrant::edge
