// The episodes of a group that no consolidation has seen yet.

#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "base/function_ref.h"
#include "graph/attributes.h"
#include "graph/error.h"
#include "graph/types.h"
#include "storage/scan.h"
#include "wire/pb/records.h"

namespace kelbrant::dream {

using graph::kConsolidatedAt;
using graph::Uuid16;

// In the order of their uuids, beginning behind `after`.
Result<> each_unconsolidated_episode(
    const graph::Store& store, uint32_t shard, std::string_view group_id,
    const std::optional<Uuid16>& after,
    FunctionRef<storage::Walk(const Uuid16& uuid, const pb::NodeRecord& episode)> visit);

// Stops at `enough`.
Result<uint64_t> count_unconsolidated_episodes(const graph::Store& store, uint32_t shard,
                                               std::string_view group_id, uint64_t enough);

// The groups that have something to dream about, without a look at all that they have. Those of
// installed packs are not among them: nobody changes what a pack has brought.
Result<std::set<std::string>> groups_with_episodes_or_entities(const graph::Store& store,
                                                               uint32_t shard);

}  // namespace kelbrant::dream
