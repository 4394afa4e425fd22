#include "edge/server.h"

#include <algorithm>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "edge/grpc/dispatcher.h"
#include "edge/transport/acceptor.h"
#include "edge/transport/io_thread.h"
#include "edge/transport/tls.h"

namespace kelbrant::edge {
namespace {

size_t io_thread_count(const ServerOptions& options) {
  if (options.io_threads > 0) return options.io_threads;
  return std::max(std::thread::hardware_concurrency(), 1u);
}

class RunningServer final : public Server {
 public:
  RunningServer(Socket listening, Routes routes, const ServerOptions& options,
                std::unique_ptr<TlsContext> tls)
      : tls_(std::move(tls)), dispatcher_(std::move(routes), options) {
    for (size_t i = 0; i < io_thread_count(options); ++i) {
      threads_.push_back(std::make_unique<IoThread>(fmt::format("kelbrant-io-{}", i), dispatcher_,
                                                    tls_.get(), options.timeouts));
    }
    acceptor_.emplace(
        std::move(listening), [this] { return dispatcher_.has_room_for_connection(); },
        [this, next = size_t{0}](Socket socket) mutable {
          dispatcher_.open_connection();
          threads_[next++ % threads_.size()]->adopt(std::move(socket));
        });
  }

  // Handlers report their end to the I/O threads, which therefore stop last.
  ~RunningServer() override {
    acceptor_.reset();
    for (const auto& thread : threads_) thread->close_connections();
    dispatcher_.stop_workers();
    threads_.clear();
  }

 private:
  std::unique_ptr<TlsContext> tls_;
  Dispatcher dispatcher_;
  std::vector<std::unique_ptr<IoThread>> threads_;
  std::optional<Acceptor> acceptor_;
};

}  // namespace

kelbrant::Result<std::unique_ptr<Server>> Server::start(Listener listener, Routes routes,
                                                        ServerOptions options) {
  std::unique_ptr<TlsContext> tls;
  if (options.tls) tls = TRY(TlsContext::create(*options.tls));
  return std::make_unique<RunningServer>(std::move(listener.socket_), std::move(routes), options,
                                         std::move(tls));
}

}  // namespace kelbrant::edge
