// Maintains the index rows that are derived from nodes and edges. Each function takes the old and
// the new version of an element and writes only the difference.

#pragma once

#include <span>
#include <string_view>

#include "graph/apply/context.h"
#include "graph/text/fields.h"

namespace kelbrant::graph {

Result<> apply_range_diff(ApplyContext& ctx, std::span<const Key> before,
                          std::span<const Key> after);
Result<> delete_range_entries(ApplyContext& ctx, std::span<const Key> entries);

// Updates postings and their statistics. If a wipe has removed the old version from the index, it
// counts as absent, or its words would be subtracted from the statistics twice. A superseded entity
// that is stored again stays out of the index.
Result<> maintain_element_postings(ApplyContext& ctx, const Uuid16& element, ElementRef before,
                                   ElementRef after);

// The rows that list nodes by label, and nodes and edges by group. An element that leaves a group
// also loses its statistics there. A record without a uuid is none.
Result<> maintain_lists(ApplyContext& ctx, const Uuid16& uuid, const pb::NodeRecord& before,
                        const pb::NodeRecord& after);
Result<> maintain_lists(ApplyContext& ctx, const Uuid16& uuid, const pb::EdgeRecord& before,
                        const pb::EdgeRecord& after);

// From the episodes to the edges that they contributed to.
Result<> maintain_ref_index(ApplyContext& ctx, const Uuid16& edge, std::span<const Bytes> before,
                            std::span<const Bytes> after);

// Logs that an edge is skipped since an endpoint is missing, as it is on every replica.
void report_dangling_edge(const ApplyContext& ctx, std::string_view missing, const Uuid16& edge,
                          const storage::EdgeEnds& ends);

}  // namespace kelbrant::graph
