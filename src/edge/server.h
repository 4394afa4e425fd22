// The one port of a node: it answers gRPC over HTTP/2 and gRPC-Web over HTTP/2 and HTTP/1.1, in
// plaintext or TLS. A request passes CORS, the translation of gRPC-Web, the metrics and the gate on
// its way to a handler; docs/port.md tells how.
//
//   auto listener = TRY(Listener::bind("127.0.0.1:50051"));
//   ... start the node, let its services fill a `Routes` ...
//   auto server = TRY(Server::start(std::move(listener), std::move(routes), {.metrics = metrics}));

#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/ledger.h"
#include "edge/gate.h"
#include "edge/listener.h"
#include "edge/metrics.h"
#include "edge/routes.h"

namespace kelbrant::edge {

struct TlsConfig {
  std::string cert_chain_pem;  // the port's own certificate first
  std::string key_pem;

  // With client CAs, every caller must present a certificate that one of them has issued.
  std::optional<std::string> client_ca_pem;

  // Without client CAs: whether to ask for a certificate without demanding or checking one. The
  // request names only the port's own issuer, so that browsers do not prompt their users.
  bool ask_client_cert = false;
};

struct Timeouts {
  // How long the port waits for the handshake and the first bytes of a new connection, for the head
  // of an HTTP/1.1 request and in the pause before it, for more of an unfinished request message,
  // and for the rest of a request that has already been answered.
  std::chrono::milliseconds opening = std::chrono::seconds(20);

  std::chrono::milliseconds ping_interval = std::chrono::seconds(5);
  std::chrono::milliseconds ping_answer = std::chrono::seconds(3);
};

// The threads for gates and for handlers that may block: each takes one. A caller may have as many
// as are then still free, so those with many calls cannot lock out the others.
//
// Whoever waits for memory or for a thread has no thread, so those who have them wait for nobody
// who lacks them. A call has its memory first, then its thread; what it needs beyond that it has at
// once, or is refused. For all else that a thread may wait for there is one order
// (base/threads/wait_order.h).
struct ThreadLimits {
  size_t calls = 4096;     // gates and unary handlers; further ones wait
  size_t streams = 10240;  // streaming handlers, which callers can keep open; others are refused
  size_t peers = 1024;     // all handlers of `Traffic::kForwarded`, for which the others may wait
};

struct ServerOptions {
  std::optional<TlsConfig> tls;
  std::shared_ptr<const Gate> gate;  // without one every method is open
  // The hosts whose web pages may call a port without a gate, besides IP addresses and "localhost"
  // (edge/grpc/origins.h).
  std::vector<std::string> host_names;

  // While it is false, calls wait, but for those of methods with `MethodOptions::admits`. Without
  // it none do. It outlives the server.
  const std::atomic<bool>* is_open = nullptr;

  std::shared_ptr<RpcMetrics> metrics;  // without these nothing is counted
  std::shared_ptr<Ledger> memory;       // for all that callers make the port hold; by default 1 GiB
  size_t io_threads = 0;                // 0: one for each core
  size_t max_connections = 0;           // 0: what descriptors and memory allow (docs/port.md)
  Timeouts timeouts;
  ThreadLimits threads;
};

class Server {
 public:
  // Serves on threads of its own. Fails only for TLS material that cannot be used.
  static kelbrant::Result<std::unique_ptr<Server>> start(Listener listener, Routes routes,
                                                         ServerOptions options = {});

  // Closes the port and every connection, cancels the calls and waits for their handlers.
  virtual ~Server() = default;
};

}  // namespace kelbrant::edge
