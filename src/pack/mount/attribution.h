// Verifies that search hits from mounted packs belong to the pack that they name, and weights their
// scores by the group's trust in that pack. Hits that fail the check are never shown.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cluster/search_fanout.h"
#include "pack/mount/ready_mounts.h"
#include "wire/pb/pack.h"
#include "wire/pb/search.h"

namespace kelbrant::pack {

// The scope of the pack that the record is tagged with; nothing for a record of a group.
std::optional<uint64_t> pack_scope_of(const cluster::HydratedResult& hit);

// Whether the record is the one that an install of the mounted pack has stored under this id.
bool is_of_pack(const cluster::HydratedResult& hit, const ReadyMount& mount);

// Where such a record comes from. Title, authors and the like are those of the catalog, not of the
// record; of its citations, the first 16.
pb::PackProvenance provenance_of(const cluster::HydratedResult& hit, const ReadyMount& mount);

// The results of a search over groups and mounted packs, the best first. A limit of 0 keeps all.
std::vector<pb::ScoredResult> finalize_mounted_results(std::vector<cluster::HydratedResult> hits,
                                                       const MountedScopes& mounts, bool explain,
                                                       uint32_t limit);

}  // namespace kelbrant::pack
