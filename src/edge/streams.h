// The two ends of a call, with records in place of bytes.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "edge/call.h"
#include "edge/status.h"
#include "wire/codec.h"

namespace kelbrant::edge {

// The encoded reply. INTERNAL if the caller could not decode it, as with text that is not UTF-8.
template <wire::Message Reply>
Result<Bytes> encode_reply(const Reply& reply) {
  const wire::CheckReport report = wire::check(reply);
  if (!report.readable()) return fail(internal(report.message()));
  return wire::encode(reply);
}

// The requests of a call, for as long as its handler runs.
template <wire::Message Request>
class Reader {
 public:
  explicit Reader(RawCall& call) : call_(call) {}

  // Waits for the next request; nothing after the last. A failure has already ended the call.
  //
  //   while (auto chunk = TRY(chunks.next())) ...
  Result<std::optional<Request>> next() {
    const std::optional<Bytes> bytes = TRY(call_.read());
    if (!bytes) return std::nullopt;
    wire::MemoryBudget& memory = call_.request_memory();
    auto request = wire::decode<Request>(*bytes, memory);
    if (request) return std::move(*request);
    const std::string& reason = request.error().message();
    const Status status = memory.exhausted() ? resource_exhausted(reason) : internal(reason);
    if (!memory.exhausted() || !call_.begin_anew()) call_.finish(status);
    return fail(status);
  }

 private:
  RawCall& call_;
};

// The replies of a call. Copies may be kept by any thread for any time, so that neither a
// subscription nor a write that waits for the disk needs a thread of its own. The call ends when
// the handler has returned success and the last copy is gone.
template <wire::Message Reply>
class Writer {
 public:
  explicit Writer(RawCall& call) : call_(call.hold()) {}

  // Tells the caller that the stream is open, ahead of the first reply.
  void send_headers() const { call_->send_headers(); }

  // Waits for room. A failure means that the call has ended.
  Result<> send(const Reply& reply) const { return call_->write(TRY(encode(reply))); }

  // Never waits: a reply for which there is no room is dropped.
  Offer try_send(const Reply& reply) const {
    Result<Bytes> bytes = encode(reply);
    return bytes ? call_->try_write(std::move(*bytes)) : Offer::kClosed;
  }

  // Ends the call with this status, behind the replies already sent.
  void finish(Status status) const { call_->finish(std::move(status)); }

  // Settles a unary call.
  void answer(const Result<Reply>& reply) const {
    reply ? void(send(*reply)) : finish(reply.error());
  }

  Call& call() const { return *call_; }

 private:
  Result<Bytes> encode(const Reply& reply) const {
    Result<Bytes> bytes = encode_reply(reply);
    if (!bytes) finish(bytes.error());
    return bytes;
  }

  std::shared_ptr<RawCall> call_;
};

}  // namespace kelbrant::edge
