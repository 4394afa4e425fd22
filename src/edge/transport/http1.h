// HTTP/1.1, over which browsers send gRPC-Web: one exchange after another on a connection that is
// kept alive. An offer to upgrade is ignored.

#pragma once

#include <memory>
#include <string_view>

#include "edge/transport/connection.h"

namespace kelbrant::edge {

// The three digits of the status and its usual name.
void append_status_line(Bytes& out, std::string_view status);

std::unique_ptr<Session> make_http1_session(Connection& connection);

}  // namespace kelbrant::edge
