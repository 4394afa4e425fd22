// Renders what mounted packs say as a text for an agent's prompt. Packs are untrusted, so each
// reference is escaped, marked as external, and limited in size.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "cluster/search_fanout.h"
#include "exec/engine.h"
#include "pack/mount/ready_mounts.h"
#include "wire/pb/pack.h"

namespace kelbrant::service {

struct ExternalContext {
  std::string text;  // empty without references
  std::vector<pb::PackContextItem> items;
};

// By shard, the id of the label "Procedure"; nothing if no record of the shard can have it. A shard
// whose labels cannot be read is missing.
using ProcedureLabels = std::map<uint32_t, std::optional<uint32_t>>;
ProcedureLabels procedure_labels(std::span<const std::shared_ptr<exec::Engine>> shards);

// Renders as many of the hits as fit, the best first. Procedures tell an agent what to do: unless
// the mount allows them, nodes that are procedures, or may be, are left out.
ExternalContext render_external_context(const std::vector<cluster::HydratedResult>& hits,
                                        const pack::MountedScopes& mounts,
                                        const ProcedureLabels& procedures);

}  // namespace kelbrant::service
