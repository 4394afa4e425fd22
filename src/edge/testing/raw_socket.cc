#include "edge/testing/raw_socket.h"

#include <cerrno>

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/result.h"

namespace kelbrant::edge {
namespace {

constexpr timeval kPatience{.tv_sec = 60};
constexpr int kStallMs = 300;

}  // namespace

RawSocket::RawSocket(const std::string& address)
    : fd_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const int on = 1;
  ::setsockopt(fd_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  ::setsockopt(fd_, SOL_SOCKET, SO_RCVTIMEO, &kPatience, sizeof kPatience);
  ::setsockopt(fd_, SOL_SOCKET, SO_SNDTIMEO, &kPatience, sizeof kPatience);
  const sockaddr_in server{.sin_family = AF_INET,
                           .sin_port = htons(std::stoi(address.substr(address.find(':') + 1))),
                           .sin_addr = {htonl(INADDR_LOOPBACK)}};
  INVARIANT(::connect(fd_, reinterpret_cast<const sockaddr*>(&server), sizeof server) == 0,
            "the server accepts a connection");
}

RawSocket::~RawSocket() { ::close(fd_); }

bool RawSocket::send(ByteView bytes) {
  while (!bytes.empty()) {
    const ssize_t size = ::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    INVARIANT(size >= 0 || errno != EAGAIN, "the server reads or closes in time");
    if (size < 0) return false;
    bytes.remove_prefix(size);
  }
  return true;
}

size_t RawSocket::send_until_stalled(ByteView bytes) {
  size_t sent = 0;
  pollfd room{.fd = fd_, .events = POLLOUT};
  while (sent < bytes.size() && ::poll(&room, 1, kStallMs) > 0) {
    const ssize_t size =
        ::send(fd_, bytes.data() + sent, bytes.size() - sent, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (size < 0) break;
    sent += size;
  }
  return sent;
}

void RawSocket::end_output() { ::shutdown(fd_, SHUT_WR); }

bool RawSocket::fill() {
  char bytes[32 << 10];
  const ssize_t size = ::recv(fd_, bytes, sizeof bytes, 0);
  INVARIANT(size >= 0 || errno != EAGAIN, "the server answers or closes in time");
  if (size > 0) buffer_.append(bytes, size);
  return size > 0;
}

Bytes RawSocket::take(size_t size) {
  Bytes bytes = buffer_.substr(0, size);
  buffer_.erase(0, size);
  return bytes;
}

Bytes RawSocket::read(size_t size) {
  while (buffer_.size() < size && fill()) {
  }
  return take(size);
}

Bytes RawSocket::read_through(std::string_view end) {
  while (!buffer_.contains(end)) {
    if (!fill()) return take(buffer_.size());
  }
  return take(buffer_.find(end) + end.size());
}

}  // namespace kelbrant::edge
