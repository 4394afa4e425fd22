// Reads HTTP/1.1 requests from input that may be cut anywhere.
//
// It is strict. Whatever a proxy in front might read differently (two lengths, a length beside a
// transfer coding, folded lines, a bare line feed) is refused, and the connection is of no use
// afterwards.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "edge/grpc/http.h"

namespace kelbrant::edge {

class Http1Parser {
 public:
  // The error is the HTTP status with which to refuse.
  template <typename T = void>
  using Parsed = kelbrant::Result<T, std::string_view>;

  // What the head says about the connection.
  struct Terms {
    bool old_version = false;  // HTTP/1.0, which knows no chunks
    bool closes = false;
    bool expects_continue = false;
  };

  // Both consume from the front of the input, and never beyond the end of the request. The first
  // gives nothing until the head is whole; the second gives the next piece of the body, if any.
  Parsed<std::optional<RequestHead>> read_head(ByteView& input);
  Parsed<ByteView> read_body(ByteView& input);

  bool in_head() const { return state_ <= State::kHeaders; }
  bool done() const { return state_ == State::kDone; }
  const Terms& terms() const { return terms_; }

 private:
  enum class State { kRequestLine, kHeaders, kChunkSize, kData, kChunkEnd, kTrailers, kDone };

  Parsed<std::optional<std::string>> take_line(ByteView& input);
  Parsed<> on_request_line(std::string_view line);
  Parsed<> on_header(std::string_view line);
  Parsed<> on_head_end();
  Parsed<> on_body_line(std::string_view line);

  State state_ = State::kRequestLine;
  std::string line_;
  size_t line_budget_ = kMaxRequestHeaderBytes;
  RequestHead head_;
  Terms terms_;
  std::optional<uint64_t> content_length_;
  bool chunked_ = false;
  uint64_t data_left_ = 0;
};

}  // namespace kelbrant::edge
