// One of the threads that serve connections, with what its connections share.

#pragma once

#include <memory>
#include <string>
#include <unordered_set>

#include "edge/grpc/dispatcher.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/socket.h"
#include "edge/server.h"

namespace kelbrant::edge {

class Connection;
class TlsContext;

class IoThread {
 public:
  // `tls` is null for plaintext.
  IoThread(std::string name, Dispatcher& dispatcher, const TlsContext* tls, Timeouts timeouts);

  // Both are for other threads. `close_connections` returns when all calls have been cancelled.
  void adopt(Socket socket);
  void close_connections();

 private:
  friend class Connection;

  Dispatcher& dispatcher_;
  const TlsContext* const tls_;
  const Timeouts timeouts_;
  std::unordered_set<std::shared_ptr<Connection>> connections_;

  // Buffers, lent to one connection at a time, so that idle connections need none.
  Bytes received_;
  Bytes decrypted_;
  Bytes produced_;
  Bytes encrypted_;

  std::shared_ptr<JobBatch> jobs_;
  EventLoop loop_;
};

}  // namespace kelbrant::edge
