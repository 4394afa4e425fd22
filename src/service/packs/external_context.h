// Renders what mounted packs say as a text for an agent's prompt. Packs are untrusted, so each
// reference is escaped, marked as external, and limited in size.

#pragma once

#include <string>
#include <vector>

#include "cluster/search_fanout.h"
#include "pack/mount/ready_mounts.h"
#include "wire/pb/pack.h"

namespace kelbrant::service {

struct ExternalContext {
  std::string text;  // empty without references
  std::vector<pb::PackContextItem> items;
};

// Renders as many of the hits as fit, the best first. Procedures tell an agent what to do: unless
// the mount allows them, nodes that are procedures are left out.
ExternalContext render_external_context(const std::vector<cluster::HydratedResult>& hits,
                                        const pack::MountedScopes& mounts);

}  // namespace kelbrant::service
