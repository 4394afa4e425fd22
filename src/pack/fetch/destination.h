// Guards downloads against server-side request forgery: the URL comes from a stranger, and machines
// in this node's network may trust the node, so only public addresses are allowed.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct Curl_URL;  // of libcurl
struct sockaddr;

namespace kelbrant::pack {

// IPv4 addresses have their form within IPv6, ::ffff:1.2.3.4.
class IpAddress {
 public:
  static std::optional<IpAddress> from_text(std::string_view text);
  static std::optional<IpAddress> from_socket(const sockaddr& address);

  // Whether it belongs to the public Internet, and to no single machine, network or cloud.
  bool is_public() const;

  std::string text() const;
  bool operator==(const IpAddress&) const = default;

 private:
  bool is_in(std::string_view block, int bits) const;

  std::array<uint8_t, 16> bytes_{};
};

// An https URL whose host is a name or a public address. It is kept as libcurl has parsed it, so
// that the checks and the request cannot read it differently.
class FetchUrl {
 public:
  static std::optional<FetchUrl> parse(const std::string& text);

  // The target of a redirect from this URL.
  std::optional<FetchUrl> follow(const std::string& location) const;

  const std::string& host() const { return host_; }
  uint16_t port() const { return port_; }
  Curl_URL* parsed() const { return parsed_.get(); }

 private:
  using Parsed = std::shared_ptr<Curl_URL>;  // never changed once it is here

  static std::optional<FetchUrl> read(Parsed parsed, const std::string& text);

  Parsed parsed_;
  std::string host_;
  uint16_t port_ = 0;
};

}  // namespace kelbrant::pack
