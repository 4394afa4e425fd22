// What gRPC says in headers and trailers: the content type, the timeout and the status.

#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "edge/grpc/http.h"
#include "edge/status.h"

namespace kelbrant::edge {

enum class Dialect { kGrpc, kWeb, kWebText };

// Nothing for a content type that is not gRPC with protocol buffers.
std::optional<Dialect> dialect_of(std::string_view content_type);
std::string_view content_type_of(Dialect dialect);

// The value of "grpc-timeout"; nothing if it is malformed, or too far off to matter.
std::optional<std::chrono::nanoseconds> parse_timeout(std::string_view text);

// A status as trailer fields. Stock clients replace a status whose header list weighs more than
// 8,192 bytes by one of their own, so it is cut to fit.
class Trailers {
 public:
  // `beside` are the fields that will stand in the same list.
  Trailers(const Status& status, const Fields& beside);

  // The fields point into this object.
  void add_to(Fields& fields) const;

  // The last frame of a gRPC-Web response, without its prefix.
  Bytes web_lines() const;

 private:
  std::string code_;
  std::string message_;
  std::string details_;
};

}  // namespace kelbrant::edge
