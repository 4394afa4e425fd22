#include <future>
#include <memory>
#include <system_error>
#include <thread>
#include <utility>

#include <netdb.h>
#include <sys/socket.h>

#include "base/threads/computing_turn.h"
#include "pack/fetch/fetcher.h"

namespace kelbrant::pack {
namespace {

using Addresses = std::vector<IpAddress>;

Addresses look_up(const std::string& host) {
  const addrinfo hints{.ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return {};
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
  Addresses addresses;
  for (; found; found = found->ai_next) {
    // An address of an unknown family cannot be checked.
    const auto address = IpAddress::from_socket(*found->ai_addr);
    if (!address) return {};
    addresses.push_back(*address);
  }
  return addresses;
}

class SystemResolver final : public PackResolver {
 public:
  Checked<Addresses> resolve(const std::string& host,
                             std::chrono::milliseconds timeout) const override {
    // `getaddrinfo` cannot be cancelled. After `timeout` it runs on until the system's own limits.
    std::packaged_task<Addresses()> task([host] { return look_up(host); });
    std::future<Addresses> answer = task.get_future();
    try {
      std::thread(std::move(task)).detach();
    } catch (const std::system_error&) {  // there are no more threads
      return refuse(PackFault::Code::kFetchDenied);
    }
    ComputingTurn::pass_on();
    if (answer.wait_for(timeout) != std::future_status::ready) {
      return refuse(PackFault::Code::kFetchTimeout);
    }
    return answer.get();
  }
};

}  // namespace

std::shared_ptr<const PackResolver> system_resolver() { return std::make_shared<SystemResolver>(); }

}  // namespace kelbrant::pack
