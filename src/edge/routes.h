// The methods that a port serves. A service adds each with its constant and a handler, whose form
// follows from the kind of the method:
//
//   unary          Result<Reply>(Call&, Request)
//                  Result<>(Call&, Request, Writer<Reply>), to leave the answer to another thread
//   client stream  Result<Reply>(Call&, Reader<Request>&)
//   server stream  Result<>(Call&, Request, Writer<Reply>)
//
//   routes.add(pb::QueryService::kSearch,
//              [this](Call& call, pb::SearchRequest request) { return search(call, request); });
//
// Handlers are called by many threads at once. A request that does not decode never reaches one,
// and a reply that could not be decoded is never sent: both end the call with INTERNAL. One that
// would take too much memory ends it with RESOURCE_EXHAUSTED.

#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "edge/call.h"
#include "edge/status.h"
#include "edge/streams.h"
#include "wire/method.h"

namespace kelbrant::edge {

// The calls of each kind share memory (docs/port.md). A call may wait for other nodes to take
// requests of a later kind, but never of its own or an earlier one: nodes whose memory is full
// would wait for each other. What a gate lets everybody call is for strangers. A connection is a
// newcomer's until a call on it has passed the gate, so that strangers cannot keep him out.
enum class Traffic { kCalls, kNewcomers, kStrangers, kForwarded, kReplication };

struct MethodOptions {
  // A handler that waits for nothing (no disk, no contended lock, no other node) and takes only
  // microseconds can say false, and runs on the I/O thread. One that reads a stream cannot.
  bool may_block = true;

  Traffic traffic = Traffic::kCalls;

  // Decides on a call when its headers have arrived, before any of its messages is taken, for
  // methods that the port's gate does not guard. Runs on an I/O thread: it must not block.
  std::function<Result<>(const Call&)> admits = {};

  // Of a unary call: keeps the request for `Call::begin_anew`. For its answer there is more room
  // than for others, as whoever gets none may repeat what has been done.
  bool may_begin_anew = false;

  size_t max_request_bytes = 4 << 20;
  size_t max_reply_bytes = std::numeric_limits<uint32_t>::max();

  // A stream has room for this many unsent replies, or for 64 KiB of them if that is more.
  size_t queued_replies = 1;

  // Whether the caller of a stream may pause for any time between two requests, or before it reads
  // the replies. If not, a pause ends the call, as one inside a message does (`Timeouts::opening`).
  // Say false if the handler holds a resource that other callers wait for.
  bool may_pause = true;
};

enum class CallKind { kUnary, kClientStream, kServerStream, kBothStream };

struct Route {
  CallKind kind;
  MethodOptions options;
  std::function<Result<>(RawCall&)> handler;

  bool streams_requests() const {
    return kind == CallKind::kClientStream || kind == CallKind::kBothStream;
  }
  bool streams_replies() const {
    return kind == CallKind::kServerStream || kind == CallKind::kBothStream;
  }
};

class Routes {
 public:
  using Table = std::map<std::string, Route, std::less<>>;

  template <typename Request, typename Reply, wire::Streaming kStreaming, typename Handler>
  void add(wire::Method<Request, Reply, kStreaming> method, Handler handler,
           MethodOptions options = {}) {
    constexpr CallKind kKind = kStreaming == wire::Streaming::kClient   ? CallKind::kClientStream
                               : kStreaming == wire::Streaming::kServer ? CallKind::kServerStream
                                                                        : CallKind::kUnary;
    add_raw(method.path, kKind, options, [handler = std::move(handler)](RawCall& call) -> Result<> {
      Reader<Request> requests(call);
      if constexpr (kKind == CallKind::kClientStream) {
        return send<Reply>(call, handler(call, requests));
      } else {
        std::optional<Request> request = TRY(requests.next());
        if constexpr (std::invocable<const Handler&, Call&, Request, Writer<Reply>>) {
          return handler(call, std::move(*request), Writer<Reply>(call));
        } else {
          return send<Reply>(call, handler(call, std::move(*request)));
        }
      }
    });
  }

  // A method whose messages are bytes. Unless its requests stream, the handler starts when the one
  // request is there to be read. Adding a path twice is a bug.
  void add_raw(std::string_view path, CallKind kind, MethodOptions options,
               std::function<Result<>(RawCall&)> handler);

  const Table& table() const { return table_; }

 private:
  template <typename Reply>
  static Result<> send(RawCall& call, Result<Reply> reply) {
    if (!reply) return fail(std::move(reply).error());
    return call.write(TRY(encode_reply(*reply)));
  }

  Table table_;
};

}  // namespace kelbrant::edge
