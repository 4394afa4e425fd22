// Methods that take and give raw bytes, with which the port is tested and measured, in process and
// as the program `port_echo`. Under /kelbrant.v1.PortTest/:
//
//   Echo, EchoPooled  the request, from the I/O thread and from a handler that may block
//   Chat              both sides stream; each message comes back at once
//   Count             a client stream; the number of bytes received
//   Upload            likewise, and the caller may not pause
//   Repeat            "N SIZE MS": N messages of SIZE times "z", MS milliseconds apart
//   Wait              a client stream that is never read and ends only by cancellation
//   Fail              "CODE TEXT": that status
//   Busy              `resource_exhausted_status(250)`
//   Gated             a client stream behind the gate; the decoded "ucan-invocation-bin"
//   Decode            an `AddEpisodeRequest`; the size that it has when encoded again
//   Peer              "N verified" or "N unverified": the certificates presented
//   Stats             "open N" (other handlers now running), then "PATH COUNT" for each metrics row
//
// /kelbrant.v1.LargeTest/ has Echo and Count with the limits of the traffic between nodes, and a
// Decode that takes an `EffectsBatch`.

#pragma once

#include "edge/routes.h"
#include "edge/server.h"

namespace kelbrant::edge {

// Adds the methods to the routes, and their gate and metrics to the options.
void add_port_test_service(Routes& routes, ServerOptions& options);

}  // namespace kelbrant::edge
