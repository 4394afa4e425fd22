#include "edge/page_server.h"

#include <array>
#include <chrono>
#include <iterator>
#include <optional>
#include <utility>

#include <fmt/core.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/threads/mutex.h"
#include "base/threads/slots.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/worker_pool.h"
#include "edge/transport/acceptor.h"
#include "edge/transport/http1.h"
#include "edge/transport/http1_parser.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kMaxConnections = 128;

// Other requests wait, so that a crowd of callers leaves the processors to the rest of the process.
constexpr size_t kMaxHandlers = 8;

// The timeout for the head of a request with the pause before it, and for each step of the answer.
constexpr std::chrono::seconds kPatience(20);

// The timeout for reading the answer to a request that the caller has not finished sending.
constexpr std::chrono::seconds kLinger(5);

}  // namespace

class PageServer::Core {
 public:
  Core(Socket listening, Handler handler);
  ~Core();

 private:
  class Connection;

  void adopt(Socket socket);

  const Handler handler_;
  Slots handlers_{kMaxHandlers};
  Mutex mutex_;
  std::vector<Connection*> connections_ GUARDED_BY(mutex_);  // the latest to ask is the last
  // One that has made room may still be at a handler.
  WorkerPool workers_{"kelbrant-pages", kMaxConnections + kMaxHandlers};
  std::optional<Acceptor> acceptor_;
};

// Answers one request after another, on a thread of its own.
class PageServer::Core::Connection final : public Job {
 public:
  Connection(Core& core, Socket socket) : core_(core), socket_(std::move(socket)) {}
  ~Connection() {
    MutexLock lock(core_.mutex_);
    std::erase(core_.connections_, this);
  }

  void run() override {
    while (answer_next()) {
    }
  }

  // For other threads: whatever this one waits for, the socket wakes it.
  void end() const { ::shutdown(socket_.fd(), SHUT_RDWR); }

 private:
  // False if the connection is to end.
  bool answer_next() {
    Http1Parser parser;
    const auto request = read_head(parser);
    if (request && !*request) return false;
    const bool is_last = !request || parser.terms().closes || !parser.done();
    const bool without_body = request && (*request)->verb == RequestHead::Verb::kHead;
    const Page page = request ? page_for(**request) : Page{.status = request.error()};
    if (!send(page, without_body, is_last)) return false;
    if (is_last) linger();
    return !is_last;
  }

  // Nothing if the caller leaves or is late.
  Http1Parser::Parsed<std::optional<RequestHead>> read_head(Http1Parser& parser) {
    const Instant deadline = now() + kPatience;
    while (true) {
      auto request = parser.read_head(input_);
      if (!request || *request || !read(deadline)) return request;
    }
  }

  Page page_for(const RequestHead& request) {
    {
      MutexLock lock(core_.mutex_);
      if (std::erase(core_.connections_, this) > 0) core_.connections_.push_back(this);
    }
    const Slots::Slot slot = core_.handlers_.wait();
    return core_.handler_(request);
  }

  bool send(const Page& page, bool without_body, bool is_last) const {
    const ByteView body = page.file.empty() ? ByteView(page.text) : page.file;
    Bytes head;
    append_status_line(head, page.status);
    for (const Field& field : page.headers) {
      fmt::format_to(std::back_inserter(head), "{}: {}\r\n", field.name, field.value);
    }
    fmt::format_to(std::back_inserter(head), "content-length: {}\r\n{}\r\n", body.size(),
                   is_last ? "connection: close\r\n" : "");
    return send(head) && (without_body || send(body));
  }

  bool send(ByteView bytes) const {
    while (!bytes.empty()) {
      const std::optional<size_t> size = socket_.send(bytes);
      if (!size || (*size == 0 && !await(POLLOUT, now() + kPatience))) return false;
      bytes.remove_prefix(*size);
    }
    return true;
  }

  // Closing with unread input would send a reset, which can destroy what the peer has not read.
  void linger() {
    socket_.end_output();
    const Instant deadline = now() + kLinger;
    while (read(deadline)) {
    }
  }

  // Replaces the input, all of which has been used. False if the caller leaves or is late.
  bool read(Instant deadline) {
    std::optional<size_t> size = 0;
    while (size == 0 && await(POLLIN, deadline)) size = socket_.receive(buffer_);
    input_ = {buffer_.data(), size.value_or(0)};
    return !input_.empty();
  }

  bool await(short event, Instant deadline) const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - now());
    pollfd question{.fd = socket_.fd(), .events = event};
    return left.count() > 0 && ::poll(&question, 1, left.count()) != 0;
  }

  Core& core_;
  const Socket socket_;
  std::array<char, 16 << 10> buffer_;
  ByteView input_;  // what is left in the buffer
};

PageServer::Core::Core(Socket listening, Handler handler) : handler_(std::move(handler)) {
  acceptor_.emplace(
      std::move(listening), [] { return true; },
      [this](Socket socket) { adopt(std::move(socket)); });
}

PageServer::Core::~Core() {
  acceptor_.reset();
  MutexLock lock(mutex_);
  for (const Connection* connection : connections_) connection->end();
}

void PageServer::Core::adopt(Socket socket) {
  auto connection = std::make_shared<Connection>(*this, std::move(socket));
  {
    MutexLock lock(mutex_);
    if (connections_.size() == kMaxConnections) {
      connections_.front()->end();
      connections_.erase(connections_.begin());
    }
    connections_.push_back(connection.get());
  }
  workers_.submit({std::move(connection)});
}

PageServer::PageServer(Listener listener, Handler handler)
    : core_(std::make_unique<Core>(std::move(listener.socket_), std::move(handler))) {}

PageServer::~PageServer() = default;

}  // namespace kelbrant::edge
