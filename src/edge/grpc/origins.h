// Decides which web pages may call, against cross-site requests and DNS rebinding: a browser calls
// a node from inside its user's network, for any page that they open.
//
// With a gate, all pages may call, since it asks for proofs that a browser does not send by itself.
// Without one, a page must come from the same host that it calls, on any port, as the console does.
// An attacker can point a DNS name at any address, so that host must also be an IP address or a
// known name of the node.

#pragma once

#include <string>
#include <vector>

#include "edge/metadata.h"

namespace kelbrant::edge {

class Origins {
 public:
  // `host_names`: the names of the node, besides IP addresses and "localhost".
  Origins(bool gated, std::vector<std::string> host_names);

  // Whether the request comes from a page that may call, or from no web page at all.
  bool admit(const Metadata& headers) const;

 private:
  const bool gated_;
  std::vector<std::string> host_names_;
};

}  // namespace kelbrant::edge
