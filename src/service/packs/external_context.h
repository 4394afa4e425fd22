// What mounted packs say, as a text for an agent's prompt. It is a stranger's: each reference is an
// element of its own that says so, escaped, and bounded like the whole.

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

// Of the hits, the best first, as many as fit. Procedures tell an agent what to do, so the mount
// has to allow them; otherwise a node that is one, or may be, is left out.
ExternalContext render_external_context(const std::vector<cluster::HydratedResult>& hits,
                                        const pack::MountedScopes& mounts,
                                        const ProcedureLabels& procedures);

}  // namespace kelbrant::service
