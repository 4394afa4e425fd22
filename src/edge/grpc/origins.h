// Which web pages may call. A browser calls a node in its user's name, and from inside their
// network, for any page that they open.
//
// Behind a gate all pages may, since it asks for proofs that a browser does not have by itself.
// Without one, a page must come from the very host that it calls, whatever the port: the console
// does, and so do pages that somebody makes on their machine. As an attacker can have a name of
// theirs lead to any address, that host must also be one that is known to be the node's.

#pragma once

#include <string>
#include <vector>

#include "edge/metadata.h"

namespace kelbrant::edge {

class Origins {
 public:
  // The names are those of the node, besides its addresses and "localhost".
  Origins(bool gated, std::vector<std::string> host_names);

  // Whether the request is from such a page, or from none.
  bool admit(const Metadata& headers) const;

 private:
  const bool gated_;
  std::vector<std::string> host_names_;
};

}  // namespace kelbrant::edge
