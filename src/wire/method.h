// A gRPC method as a constant. Its type carries the records and the streaming kind, so a client or
// a handler that does not fit the schema does not compile.

#pragma once

#include <cstdint>
#include <string_view>

namespace kelbrant::wire {

// Which side sends more than one message.
enum class Streaming : uint8_t { kNone, kClient, kServer };

template <typename RequestType, typename ReplyType, Streaming kKind>
struct Method {
  using Request = RequestType;
  using Reply = ReplyType;
  static constexpr Streaming kStreaming = kKind;

  std::string_view path;  // "/kelbrant.v1.QueryService/Search"
};

}  // namespace kelbrant::wire
