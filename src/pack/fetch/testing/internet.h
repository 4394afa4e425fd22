// Takes the place of the network for those who download packs.

#pragma once

#include <chrono>
#include <map>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "pack/fetch/fetcher.h"

namespace kelbrant::pack {

// An Internet of a few hosts. Each answers every request in the same way.
struct Internet final : PackResolver, PackTransport {
  struct Host {
    std::vector<std::string> addresses = {"8.8.8.8"};
    FetchResponse response = {.status = 200};
    std::vector<std::string> body = {};
  };

  Checked<std::vector<IpAddress>> resolve(const std::string& host,
                                          std::chrono::milliseconds) const override {
    const auto found = hosts.find(host);
    if (found == hosts.end()) return refuse(PackFault::Code::kFetchDenied);
    std::vector<IpAddress> addresses;
    for (const std::string& text : found->second.addresses)
      addresses.push_back(*IpAddress::from_text(text));
    return addresses;
  }

  Checked<FetchResponse> get(const FetchUrl& url, std::span<const IpAddress>, const FetchLimits&,
                             std::stop_token, Receive receive) const override {
    requests.push_back(url.host());
    const Host& host = hosts.at(url.host());
    if (host.response.is_success()) {
      TRY(receive(host.response, {}));
      for (const std::string& bytes : host.body) TRY(receive(host.response, bytes));
    }
    return host.response;
  }

  std::map<std::string, Host> hosts;
  mutable std::vector<std::string> requests;
};

}  // namespace kelbrant::pack
