// A collaborator of nodes that may have no peers.

#pragma once

#include <string>

namespace kelbrant::service {

struct StaysAlone {
  std::string reason;  // for whoever wants to add a node
};

}  // namespace kelbrant::service
