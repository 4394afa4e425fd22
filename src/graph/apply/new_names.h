// The names of labels and edge types that a batch brings to the shard. The effects of the batch
// know them already; all others do from its commit on.

#pragma once

#include <cstdint>
#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Stores the names with the ids that the batch gives them.
Result<> put_names(ApplyContext& ctx, const pb::SchemaMap& names);

// The id of an edge type that another shard has named. A new name gets the next free one.
Result<uint32_t> intern_landed_etype(ApplyContext& ctx, std::string_view name);

// As `SchemaRegistry` has them. The name is empty if there is none.
uint32_t etype_id(const ApplyContext& ctx, std::string_view name);
std::string_view etype_name(const ApplyContext& ctx, uint32_t id);

}  // namespace kelbrant::graph
