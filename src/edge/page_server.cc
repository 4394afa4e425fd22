#include "edge/page_server.h"

#include <array>
#include <chrono>
#include <iterator>
#include <list>
#include <optional>
#include <utility>

#include <fmt/core.h>

#include "edge/runtime/byte_queue.h"
#include "edge/runtime/event_loop.h"
#include "edge/runtime/worker_pool.h"
#include "edge/transport/acceptor.h"
#include "edge/transport/http1.h"
#include "edge/transport/http1_parser.h"

namespace kelbrant::edge {
namespace {

constexpr size_t kMaxConnections = 256;
constexpr size_t kMaxHandlers = 8;
constexpr size_t kReadSize = 16 << 10;

// The timeout for the head of a request with the pause before it, and for each step of the answer.
constexpr std::chrono::seconds kPatience(20);

// The timeout for reading the answer to a request that the caller has not finished sending.
constexpr std::chrono::seconds kLinger(5);

}  // namespace

class PageServer::Core {
 public:
  Core(Socket listening, Handler handler)
      : handler_(std::move(handler)), workers_("kelbrant-pages", kMaxHandlers) {
    acceptor_.emplace(
        std::move(listening), [] { return true; },
        [this](Socket socket) {
          loop_.post([this, socket = std::move(socket)]() mutable { adopt(std::move(socket)); });
        });
  }

  ~Core();

 private:
  class Connection;
  // In the order of their latest requests.
  using Connections = std::list<std::shared_ptr<Connection>>;

  class Answering;

  void adopt(Socket socket);

  const Handler handler_;
  Connections connections_;  // of the loop's thread
  std::array<char, kReadSize> received_;
  EventLoop loop_{"kelbrant-pages-io"};
  WorkerPool workers_;
  std::optional<Acceptor> acceptor_;
};

// One request after another. While one is being answered, nothing more is read.
class PageServer::Core::Connection final : public Actor {
 public:
  Connection(Core& core, Socket socket) : core_(core), socket_(std::move(socket)) {}

  void start(Connections::iterator place) {
    place_ = place;
    auto watch = SocketWatch::create(core_.loop_, socket_, [this](auto) { wake(); });
    if (!watch) return close();
    watch_ = std::move(*watch);
    patience_.set(now() + kPatience);
    wake();
  }

  void answer(Page page) {
    if (state_ != State::kAnswering) return;
    page_ = std::move(page);
    body_ = page_.file.empty() ? ByteView(page_.text) : page_.file;
    head_.clear();
    append_status_line(head_, page_.status);
    for (const Field& field : page_.headers) {
      fmt::format_to(std::back_inserter(head_), "{}: {}\r\n", field.name, field.value);
    }
    fmt::format_to(std::back_inserter(head_), "content-length: {}\r\n{}\r\n", body_.size(),
                   last_ ? "connection: close\r\n" : "");
    if (without_body_) body_ = {};
    unsent_head_ = head_;
    state_ = State::kSending;
    patience_.set(now() + kPatience);
    wake();
  }

  void act() override {
    if (expired_) close();
    if (state_ == State::kReading) read();
    if (state_ == State::kSending) send();
    if (state_ == State::kLingering) discard_input();
  }

  void close() {
    if (std::exchange(state_, State::kClosed) == State::kClosed) return;
    patience_.clear();
    watch_.reset();
    const std::shared_ptr<Connection> self = std::move(*place_);
    core_.connections_.erase(place_);
  }

 private:
  enum class State { kReading, kAnswering, kSending, kLingering, kClosed };

  void wake() { core_.loop_.wake(shared_from_this()); }

  void read() {
    while (true) {
      ByteView input = early_.view();
      auto request = parser_.read_head(input);
      early_.pop(early_.size() - input.size());
      if (!request) return refuse(request.error());
      if (*request) return begin(std::move(**request));
      const std::optional<size_t> size = socket_.receive(core_.received_);
      if (!size) return close();
      if (*size == 0) return watch_->await(SocketWatch::Event::kReadable);
      early_.push({core_.received_.data(), *size});
    }
  }

  void begin(RequestHead request);

  void refuse(std::string_view status) {
    last_ = true;
    state_ = State::kAnswering;
    answer({.status = status});
  }

  void send() {
    for (ByteView* part : {&unsent_head_, &body_}) {
      while (!part->empty()) {
        const std::optional<size_t> size = socket_.send(*part);
        if (!size) return close();
        if (*size == 0) return watch_->await(SocketWatch::Event::kWritable);
        part->remove_prefix(*size);
        patience_.set(now() + kPatience);
      }
    }
    page_ = {};
    if (last_) {
      socket_.end_output();
      state_ = State::kLingering;
      patience_.set(now() + kLinger);
    } else {
      parser_ = {};
      state_ = State::kReading;
      read();
    }
  }

  // Closing with unread input would send a reset, which can destroy what the peer has not read.
  void discard_input() {
    const std::optional<size_t> size = socket_.receive(core_.received_);
    if (!size) return close();
    watch_->await(SocketWatch::Event::kReadable);
  }

  Core& core_;
  const Socket socket_;
  Connections::iterator place_;
  std::unique_ptr<SocketWatch> watch_;
  Timer patience_{core_.loop_, [this] {
                    expired_ = true;
                    wake();
                  }};
  State state_ = State::kReading;
  bool expired_ = false;
  Http1Parser parser_;
  ByteQueue early_;
  bool last_ = false;  // the connection ends with this answer
  bool without_body_ = false;
  Page page_;
  Bytes head_;
  ByteView unsent_head_;
  ByteView body_;
};

class PageServer::Core::Answering final : public Job {
 public:
  Answering(Core& core, std::shared_ptr<Connection> connection, RequestHead request)
      : core_(core), connection_(std::move(connection)), request_(std::move(request)) {}

  void run() override {
    core_.loop_.post(
        [connection = std::move(connection_), page = core_.handler_(request_)]() mutable {
          connection->answer(std::move(page));
        });
  }

 private:
  Core& core_;
  std::shared_ptr<Connection> connection_;
  const RequestHead request_;
};

void PageServer::Core::Connection::begin(RequestHead request) {
  last_ = parser_.terms().closes || !parser_.done();
  without_body_ = request.verb == RequestHead::Verb::kHead;
  state_ = State::kAnswering;
  patience_.clear();
  core_.connections_.splice(core_.connections_.end(), core_.connections_, place_);
  auto self = std::static_pointer_cast<Connection>(shared_from_this());
  core_.workers_.submit({std::make_shared<Answering>(core_, std::move(self), std::move(request))});
}

PageServer::Core::~Core() {
  acceptor_.reset();
  workers_.stop();
  loop_.run_and_wait([this] {
    while (!connections_.empty()) connections_.front()->close();
  });
}

void PageServer::Core::adopt(Socket socket) {
  if (connections_.size() == kMaxConnections) connections_.front()->close();
  connections_.push_back(std::make_shared<Connection>(*this, std::move(socket)));
  connections_.back()->start(std::prev(connections_.end()));
}

PageServer::PageServer(Listener listener, Handler handler)
    : core_(std::make_unique<Core>(std::move(listener.socket_), std::move(handler))) {}

PageServer::~PageServer() = default;

}  // namespace kelbrant::edge
