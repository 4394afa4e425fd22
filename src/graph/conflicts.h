// Contradictions among facts that nobody has resolved. Enrichment and dreams leave a `Conflict`
// node for each, which stays when it is settled.

#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "graph/acl.h"
#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// Those of the facts disputed by a `Conflict` node that still hold, as texts of their uuids. Empty
// if the conflict is settled, as there is no longer another fact to speak against. `scope` is that
// of the caller: scripts, too, may name facts there, also those of other tenants.
Result<std::vector<std::string>> disputed_facts(const ShardView& at, const AclScope& scope,
                                                const pb::NodeRecord& conflict, int64_t now_us);

}  // namespace kelbrant::graph
