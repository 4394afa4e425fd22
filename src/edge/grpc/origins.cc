#include "edge/grpc/origins.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "base/text/ascii.h"
#include "edge/listener.h"

namespace kelbrant::edge {
namespace {

// The host of "host:port" or "host", with the brackets of an IPv6 address.
std::string_view host_of(std::string_view authority) {
  const size_t bracket = authority.starts_with('[') ? authority.find(']') : 0;
  return authority.substr(0, authority.find(':', bracket));
}

}  // namespace

Origins::Origins(bool gated, std::vector<std::string> host_names)
    : gated_(gated), host_names_(std::move(host_names)) {
  host_names_.emplace_back("localhost");
}

bool Origins::admit(const Metadata& headers) const {
  if (gated_) return true;
  const auto origin = headers.text("origin");
  if (!origin) return true;
  const size_t scheme = origin->find("://");
  if (scheme == origin->npos) return false;  // "null", of a file or a sandbox
  const std::string_view host = host_of(origin->substr(scheme + 3));
  if (!equal_in_any_case(host, host_of(headers.text("host").value_or("")))) return false;
  return is_socket_address(fmt::format("{}:0", host)) ||
         std::ranges::any_of(
             host_names_, [&](const std::string& name) { return equal_in_any_case(name, host); });
}

}  // namespace kelbrant::edge
