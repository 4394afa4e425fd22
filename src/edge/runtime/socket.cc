#include "edge/runtime/socket.h"

#include <cerrno>
#include <charconv>
#include <string>
#include <system_error>

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace kelbrant::edge {
namespace {

constexpr int kKeepAliveSeconds = 15;

// Limits unsent output in the kernel, which a ping or another call's reply cannot overtake.
constexpr int kMaxUnsentBytes = 128 << 10;

union Address {
  sockaddr any;
  sockaddr_in v4;
  sockaddr_in6 v6;
};

std::optional<Address> parse_address(std::string_view text) {
  const size_t colon = text.rfind(':');
  if (colon == text.npos) return std::nullopt;
  uint16_t port = 0;
  const auto [end, error] = std::from_chars(text.begin() + colon + 1, text.end(), port);
  if (error != std::errc() || end != text.end()) return std::nullopt;

  const std::string host(text.substr(0, colon));
  if (host.starts_with('[') && host.ends_with(']')) {
    sockaddr_in6 v6{.sin6_family = AF_INET6, .sin6_port = htons(port)};
    if (inet_pton(AF_INET6, host.substr(1, host.size() - 2).c_str(), &v6.sin6_addr) == 1) {
      return Address{.v6 = v6};
    }
  } else {
    sockaddr_in v4{.sin_family = AF_INET, .sin_port = htons(port)};
    if (inet_pton(AF_INET, host.c_str(), &v4.sin_addr) == 1) return Address{.v4 = v4};
  }
  return std::nullopt;
}

IoError last_error() { return IoError::other(std::generic_category().message(errno)); }

bool must_wait() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

Socket::~Socket() {
  if (fd_ >= 0) ::close(fd_);
}

bool Socket::is_address(std::string_view text) { return parse_address(text).has_value(); }

IoResult<Socket> Socket::listen(std::string_view text) {
  const std::optional<Address> address = parse_address(text);
  if (!address) return fail(IoError::other("invalid socket address syntax"));
  Socket socket(::socket(address->any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (socket.fd_ < 0) return fail(last_error());
  // A restart need not wait for the old connections to time out; a second server still fails.
  socket.set_option(SOL_SOCKET, SO_REUSEADDR, 1);
  if (::bind(socket.fd_, &address->any, sizeof *address) != 0) return fail(last_error());
  if (::listen(socket.fd_, SOMAXCONN) != 0) return fail(last_error());
  return socket;
}

IoResult<std::optional<Socket>> Socket::accept() const {
  Socket socket(::accept4(fd_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
  if (socket.fd_ < 0) {
    if (must_wait()) return std::nullopt;
    return fail(last_error());
  }
  socket.set_option(IPPROTO_TCP, TCP_NODELAY, 1);
  socket.set_option(IPPROTO_TCP, TCP_NOTSENT_LOWAT, kMaxUnsentBytes);
  socket.set_option(IPPROTO_TCP, TCP_KEEPIDLE, kKeepAliveSeconds);
  socket.set_option(IPPROTO_TCP, TCP_KEEPINTVL, kKeepAliveSeconds);
  socket.set_option(SOL_SOCKET, SO_KEEPALIVE, 1);
  return socket;
}

// A socket that refuses an option is served without it.
void Socket::set_option(int level, int name, int value) const {
  ::setsockopt(fd_, level, name, &value, sizeof value);
}

std::optional<size_t> Socket::receive(std::span<char> buffer) const {
  const ssize_t size = ::recv(fd_, buffer.data(), buffer.size(), 0);
  if (size > 0) return size;
  if (size < 0 && must_wait()) return 0;
  return std::nullopt;
}

std::optional<size_t> Socket::send(ByteView bytes) const {
  const ssize_t size = ::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
  if (size >= 0) return size;
  if (must_wait()) return 0;
  return std::nullopt;
}

void Socket::end_output() const { ::shutdown(fd_, SHUT_WR); }

bool Socket::peer_has_left() const {
  pollfd question{.fd = fd_, .events = POLLRDHUP};
  return ::poll(&question, 1, 0) > 0;
}

size_t Socket::undelivered() const {
  int size = 0;
  return ::ioctl(fd_, SIOCOUTQ, &size) == 0 ? size : 0;
}

uint16_t Socket::local_port() const {
  Address address{.v6 = {}};
  socklen_t size = sizeof address;
  ::getsockname(fd_, &address.any, &size);
  return ntohs(address.any.sa_family == AF_INET6 ? address.v6.sin6_port : address.v4.sin_port);
}

}  // namespace kelbrant::edge
