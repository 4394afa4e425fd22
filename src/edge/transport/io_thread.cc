#include "edge/transport/io_thread.h"

#include <utility>

#include "edge/transport/connection.h"

namespace kelbrant::edge {
namespace {

// Small, as whatever is read is dealt with at once: 16 KiB of compressed headers can take 50 ms.
constexpr size_t kReadSize = 16 << 10;
constexpr size_t kDecryptedSize = 32 << 10;

}  // namespace

IoThread::IoThread(std::string name, Dispatcher& dispatcher, const TlsContext* tls,
                   Timeouts timeouts)
    : dispatcher_(dispatcher),
      tls_(tls),
      timeouts_(timeouts),
      received_(kReadSize, '\0'),
      decrypted_(tls != nullptr ? kDecryptedSize : 0, '\0'),
      loop_(std::move(name)) {
  jobs_ = std::make_shared<JobBatch>(loop_, dispatcher.workers());
}

void IoThread::adopt(Socket socket) {
  loop_.post([this, socket = std::move(socket)]() mutable {
    auto connection = std::make_shared<Connection>(*this, std::move(socket));
    connections_.insert(connection);
    connection->start();
  });
}

void IoThread::close_connections() {
  loop_.run_and_wait([this] {
    for (const auto& connection : connections_) connection->abort();
  });
}

}  // namespace kelbrant::edge
