// Outgoing gRPC calls, typed by the method constants of the schema:
//
//   auto reply = channel.call(pb::QueryService::kSearch, request);
//
// A channel connects at its first call and again whenever the connection is lost; a call made while
// the other side is away fails with UNAVAILABLE. Copies share the connections, any thread may use
// them, and calls under way outlive them. A reply that does not decode is INTERNAL, with the decode
// error's text. grpc++ does the work, but its headers stay out of this one.

#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "wire/codec.h"
#include "wire/method.h"
#include "wire/status.h"

namespace kelbrant::wire {

template <typename T = void>
using CallResult = kelbrant::Result<T, Status>;

// All PEM.
struct ClientTls {
  std::string trusted_roots;      // empty: those of the system
  std::string certificate_chain;  // with the key, this side's identity; both may be empty
  std::string private_key;
  std::string server_name;  // what the server's certificate must name; empty: the address's host
};

// Pings, also while idle, and drops a connection that does not answer in time.
struct KeepAlive {
  std::chrono::milliseconds interval;
  std::chrono::milliseconds timeout;
};

struct ChannelOptions {
  size_t max_reply_bytes = 4 << 20;  // a larger message is RESOURCE_EXHAUSTED
  // How much of a stream may arrive before it is read. By default this follows the link's speed and
  // delay, which on a busy machine can come to more than 50 MB.
  std::optional<size_t> read_ahead_bytes;
  std::chrono::milliseconds connect_timeout = std::chrono::seconds(20);
  std::optional<KeepAlive> keep_alive;
  // With more calls under way, the channel opens further connections. By default it has one, and
  // calls wait there if the server takes no more at a time.
  std::optional<size_t> calls_per_connection;
  std::optional<ClientTls> tls;
};

struct CallOptions {
  std::optional<std::chrono::milliseconds> timeout;  // for the whole call, a stream included
  // Names are lower case; a value is printable ASCII unless its name ends in "-bin".
  std::vector<std::pair<std::string, std::string>> metadata;
  std::stop_token stop;  // a request to stop ends the call with CANCELLED
};

// The calls themselves, with the records' types taken out.
namespace untyped {

struct Outgoing {
  template <Message M>
  explicit Outgoing(const M& message) : type(M::kType), record(&message) {}
  const MessageType& type;
  const void* record;
};

struct Incoming {
  template <Message M>
  explicit Incoming(M& message) : type(M::kType), record(&message) {}
  const MessageType& type;
  void* record;
};

class ReplyStream {
 public:
  virtual ~ReplyStream() = default;
  virtual CallResult<bool> next(Incoming reply) = 0;
};

class RequestStream {
 public:
  virtual ~RequestStream() = default;
  virtual bool send(Outgoing request) = 0;
  virtual CallResult<> finish() = 0;
};

}  // namespace untyped

// The replies of one call, for one thread at a time. Dropping it cancels what is left of the call.
template <Message Reply>
class ReplyStream {
 public:
  // Waits for the next reply; nothing after the last. Once the call has ended, the answer repeats.
  CallResult<std::optional<Reply>> next() {
    Reply reply;
    if (!TRY(call_->next(untyped::Incoming(reply)))) return std::nullopt;
    return reply;
  }

 private:
  friend class Channel;
  std::unique_ptr<untyped::ReplyStream> call_;
};

// The requests of one call, for one thread at a time. Dropping it unfinished cancels the call.
template <Message Request, Message Reply>
class RequestStream {
 public:
  // Waits while the server is behind. False once the call has ended; `finish` then says how.
  bool send(const Request& request) { return call_->send(untyped::Outgoing(request)); }

  // Ends the requests and waits for the reply. Only once.
  CallResult<Reply> finish() {
    TRY(call_->finish());
    return std::move(*reply_);
  }

 private:
  friend class Channel;
  std::unique_ptr<Reply> reply_ = std::make_unique<Reply>();
  std::unique_ptr<untyped::RequestStream> call_;
};

class Channel {
 public:
  // "host:port", with no scheme. An address or TLS material that is unusable shows as the failure
  // of each call.
  explicit Channel(const std::string& address, const ChannelOptions& options = {});

  // Connects before the first call. False if the attempt has failed, or takes longer.
  bool connect(std::chrono::milliseconds timeout) const;

  template <typename Request, typename Reply>
  CallResult<Reply> call(Method<Request, Reply, Streaming::kNone> method,
                         const std::type_identity_t<Request>& request,
                         const CallOptions& options = {}) const {
    Reply reply;
    TRY(unary(method.path, untyped::Outgoing(request), untyped::Incoming(reply), options));
    return reply;
  }

  // Returns at once. `done` gets the `CallResult<Reply>`, exactly once, on the one thread that
  // completes all such calls of the process and keeps idle connections alive: it must not wait for
  // anything.
  template <typename Request, typename Reply, typename Done>
  void call_async(Method<Request, Reply, Streaming::kNone> method,
                  const std::type_identity_t<Request>& request, const CallOptions& options,
                  Done done) const {
    auto reply = std::make_unique<Reply>();
    const untyped::Incoming target(*reply);
    start_unary(method.path, untyped::Outgoing(request), target, options,
                [reply = std::move(reply), done = std::move(done)](CallResult<> outcome) mutable {
                  done(outcome ? CallResult<Reply>(std::move(*reply))
                               : CallResult<Reply>(fail(std::move(outcome).error())));
                });
  }

  template <typename Request, typename Reply>
  ReplyStream<Reply> read(Method<Request, Reply, Streaming::kServer> method,
                          const std::type_identity_t<Request>& request,
                          const CallOptions& options = {}) const {
    ReplyStream<Reply> stream;
    stream.call_ = start_reading(method.path, untyped::Outgoing(request), options);
    return stream;
  }

  template <typename Request, typename Reply>
  RequestStream<Request, Reply> write(Method<Request, Reply, Streaming::kClient> method,
                                      const CallOptions& options = {}) const {
    RequestStream<Request, Reply> stream;
    stream.call_ = start_writing(method.path, untyped::Incoming(*stream.reply_), options);
    return stream;
  }

 private:
  CallResult<> unary(std::string_view path, untyped::Outgoing request, untyped::Incoming reply,
                     const CallOptions& options) const;
  void start_unary(std::string_view path, untyped::Outgoing request, untyped::Incoming reply,
                   const CallOptions& options,
                   std::move_only_function<void(CallResult<>)> done) const;
  std::unique_ptr<untyped::ReplyStream> start_reading(std::string_view path,
                                                      untyped::Outgoing request,
                                                      const CallOptions& options) const;
  std::unique_ptr<untyped::RequestStream> start_writing(std::string_view path,
                                                        untyped::Incoming reply,
                                                        const CallOptions& options) const;

  class Connections;
  std::shared_ptr<Connections> connections_;
};

}  // namespace kelbrant::wire
