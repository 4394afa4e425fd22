#include "pack/fetch/destination.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

#include <arpa/inet.h>
#include <curl/curl.h>
#include <netinet/in.h>

#include "base/result.h"

namespace kelbrant::pack {
namespace {

constexpr size_t kMaxUrlSize = 4'096;

struct Block {
  std::string_view address;
  int bits;
};

constexpr Block kSpecialV4[] = {
    {"0.0.0.0", 8},         // this network
    {"10.0.0.0", 8},        // private
    {"100.64.0.0", 10},     // shared by the customers of a provider
    {"127.0.0.0", 8},       // loopback
    {"168.63.129.16", 32},  // the host of a cloud's virtual machines
    {"169.254.0.0", 16},    // link-local, where clouds answer for their credentials
    {"172.16.0.0", 12},     // private
    {"192.0.0.0", 24},      // protocol assignments
    {"192.0.2.0", 24},      // documentation
    {"192.168.0.0", 16},    // private
    {"198.18.0.0", 15},     // benchmarks
    {"198.51.100.0", 24},   // documentation
    {"203.0.113.0", 24},    // documentation
    {"224.0.0.0", 4},       // multicast
    {"240.0.0.0", 4},       // reserved
};

// Public blocks within the special ones.
constexpr Block kPublicV6[] = {
    {"2001:1::1", 128},   {"2001:1::2", 128}, {"2001:3::", 32},
    {"2001:4:112::", 48}, {"2001:20::", 28},  {"2001:30::", 28},
};

constexpr Block kSpecialV6[] = {
    {"64:ff9b::", 96},    // translated to IPv4
    {"64:ff9b:1::", 48},  // the same
    {"100::", 64},        // discarded
    {"2001::", 23},       // protocol assignments
    {"2001:db8::", 32},   // documentation
    {"2002::", 16},       // 6to4
    {"3fff::", 20},       // documentation
    {"5f00::", 16},       // segment routing
    {"fc00::", 7},        // unique local
    {"fe80::", 9},        // link-local and site-local
    {"ff00::", 8},        // multicast
};

struct StringDeleter {
  void operator()(char* text) const { curl_free(text); }
};

std::optional<std::string> part(CURLU* url, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return std::nullopt;
  return std::string(std::unique_ptr<char, StringDeleter>(text).get());
}

}  // namespace

std::optional<IpAddress> IpAddress::from_text(std::string_view text) {
  const std::string terminated(text);
  IpAddress address;
  if (inet_pton(AF_INET6, terminated.c_str(), address.bytes_.data()) == 1) return address;
  if (inet_pton(AF_INET, terminated.c_str(), &address.bytes_[12]) != 1) return std::nullopt;
  address.bytes_[10] = address.bytes_[11] = 0xff;
  return address;
}

std::optional<IpAddress> IpAddress::from_socket(const sockaddr& address) {
  IpAddress ip;
  if (address.sa_family == AF_INET6) {
    std::memcpy(ip.bytes_.data(), &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr, 16);
  } else if (address.sa_family == AF_INET) {
    ip.bytes_[10] = ip.bytes_[11] = 0xff;
    std::memcpy(&ip.bytes_[12], &reinterpret_cast<const sockaddr_in&>(address).sin_addr, 4);
  } else {
    return std::nullopt;
  }
  return ip;
}

bool IpAddress::is_public() const {
  const auto is_here = [this](const Block& block) { return is_in(block.address, block.bits); };
  // An old form of IPv4 addresses has zeros in place of the ffff.
  IpAddress v4 = *this;
  if (is_in("::", 96)) v4.bytes_[10] = v4.bytes_[11] = 0xff;
  if (v4.is_in("::ffff:0:0", 96)) {
    return std::ranges::none_of(
        kSpecialV4, [&](const Block& block) { return v4.is_in(block.address, 96 + block.bits); });
  }
  return std::ranges::any_of(kPublicV6, is_here) || std::ranges::none_of(kSpecialV6, is_here);
}

bool IpAddress::is_in(std::string_view block, int bits) const {
  const auto start = from_text(block);
  INVARIANT(start, "a block of addresses has one that it starts with");
  const size_t whole = bits / 8;
  if (!std::equal(bytes_.begin(), bytes_.begin() + whole, start->bytes_.begin())) return false;
  const int rest = bits % 8;
  return rest == 0 || (bytes_[whole] ^ start->bytes_[whole]) >> (8 - rest) == 0;
}

std::string IpAddress::text() const {
  char text[INET6_ADDRSTRLEN];
  const bool is_v4 = is_in("::ffff:0:0", 96);
  return is_v4 ? inet_ntop(AF_INET, &bytes_[12], text, sizeof(text))
               : inet_ntop(AF_INET6, bytes_.data(), text, sizeof(text));
}

std::optional<FetchUrl> FetchUrl::parse(const std::string& text) {
  return read(Parsed(curl_url(), curl_url_cleanup), text);
}

std::optional<FetchUrl> FetchUrl::follow(const std::string& location) const {
  return read(Parsed(curl_url_dup(parsed_.get()), curl_url_cleanup), location);
}

// A text that is no whole URL is taken relative to the one parsed before.
std::optional<FetchUrl> FetchUrl::read(Parsed parsed, const std::string& text) {
  CURLU* const url = parsed.get();
  if (text.size() > kMaxUrlSize || text.contains('\0') ||
      curl_url_set(url, CURLUPART_URL, text.c_str(), CURLU_DISALLOW_USER | CURLU_URLENCODE) !=
          CURLUE_OK ||
      part(url, CURLUPART_SCHEME) != "https") {
    return std::nullopt;
  }
  const auto host = part(url, CURLUPART_HOST);
  const auto port = part(url, CURLUPART_PORT, CURLU_DEFAULT_PORT);
  // Only ASCII names: others have to be given in Punycode. IPv6 literals are refused.
  const auto is_plain = [](char c) { return c > ' ' && c <= '~' && c != '['; };
  if (!host || host->empty() || !std::ranges::all_of(*host, is_plain) || !port) return std::nullopt;
  if (const auto address = IpAddress::from_text(*host); address && !address->is_public()) {
    return std::nullopt;
  }
  FetchUrl read;
  read.parsed_ = std::move(parsed);
  read.host_ = *host;
  const auto [end, error] = std::from_chars(port->data(), port->data() + port->size(), read.port_);
  if (error != std::errc()) return std::nullopt;
  return read;
}

}  // namespace kelbrant::pack
