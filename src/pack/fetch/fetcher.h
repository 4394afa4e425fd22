// Downloads packs from the Internet. A caller could use this to probe the node's private network,
// so errors only tell that a download was refused, took too long or was too large.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "pack/fault.h"
#include "pack/fetch/destination.h"

namespace kelbrant::pack {

// The defaults are also the upper bounds.
struct FetchLimits {
  std::chrono::milliseconds connect = std::chrono::seconds(10);
  std::chrono::milliseconds request = std::chrono::seconds(15);  // to find a host; to get an answer
  std::chrono::milliseconds read = std::chrono::seconds(15);     // between two pieces of the file
  std::chrono::milliseconds total = std::chrono::seconds(120);
  uint64_t max_bytes = 512 << 20;
  uint8_t max_redirects = 5;

  FetchLimits at_most_defaults() const;
};

// A failure is kFetchDenied or kFetchTimeout, whatever its reason.
class PackResolver {
 public:
  virtual ~PackResolver() = default;
  virtual Checked<std::vector<IpAddress>> resolve(const std::string& host,
                                                  std::chrono::milliseconds timeout) const = 0;
};

struct FetchResponse {
  int status = 0;
  std::optional<uint64_t> length;  // as declared
  std::optional<std::string> location;

  bool is_success() const { return status >= 200 && status < 300; }
};

class PackTransport {
 public:
  // Called with the head of a successful answer and no bytes, and then with each piece of its body.
  // A fault ends the transfer and is its result.
  using Receive = FunctionRef<Checked<>(const FetchResponse&, ByteView)>;

  virtual ~PackTransport() = default;

  // Talks to these addresses and no others, and follows no redirect. `limits.total` is for this
  // request.
  virtual Checked<FetchResponse> get(const FetchUrl& url, std::span<const IpAddress> addresses,
                                     const FetchLimits& limits, std::stop_token stop,
                                     Receive receive) const = 0;
};

// The resolver of the operating system.
std::shared_ptr<const PackResolver> system_resolver();

// Trusts the public certificate authorities, or instead of them the one given in PEM.
std::shared_ptr<const PackTransport> https_transport(std::string root_pem = {});

class HttpsFetcher {
 public:
  explicit HttpsFetcher(std::shared_ptr<const PackResolver> resolver = system_resolver(),
                        std::shared_ptr<const PackTransport> transport = https_transport())
      : resolver_(std::move(resolver)), transport_(std::move(transport)) {}

  // Passes the file to `write` piece by piece. It is complete only if this succeeds.
  Checked<> fetch(const std::string& url, const FetchLimits& limits, std::stop_token stop,
                  FunctionRef<Checked<>(ByteView)> write) const;

 private:
  const std::shared_ptr<const PackResolver> resolver_;
  const std::shared_ptr<const PackTransport> transport_;
};

}  // namespace kelbrant::pack
