// Learns which certificates a server presents. It trusts whatever comes, and sends no request:
// what to make of the chain is the caller's decision.

#pragma once

#include <chrono>
#include <stop_token>
#include <vector>

#include "edge/certificates.h"
#include "raft/net/node_tls.h"

namespace kelbrant::raft {

// The server's own certificate first; at least one. Takes no longer than the timeout, apart from
// looking up the host's name.
Outcome<std::vector<edge::Certificate>> fetch_presented_chain(const HostPort& peer,
                                                              std::chrono::milliseconds timeout,
                                                              const std::stop_token& stop);

}  // namespace kelbrant::raft
