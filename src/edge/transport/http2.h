// HTTP/2, by nghttp2: every stream carries one exchange.

#pragma once

#include <memory>
#include <string_view>

#include "edge/transport/connection.h"

namespace kelbrant::edge {

inline constexpr std::string_view kHttp2Preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

// Its input begins with the preface.
std::unique_ptr<Session> make_http2_session(Connection& connection);

}  // namespace kelbrant::edge
