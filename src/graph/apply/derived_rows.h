// The upkeep of single indexes that storing and deleting share. Each function brings its rows from
// one version of an element to the next, and writes only what differs.

#pragma once

#include <span>
#include <string_view>

#include "graph/apply/context.h"
#include "graph/text/fields.h"

namespace kelbrant::graph {

Result<> apply_range_diff(ApplyContext& ctx, std::span<const Key> before,
                          std::span<const Key> after);
Result<> delete_range_entries(ApplyContext& ctx, std::span<const Key> entries);

// Postings and their statistics. A stored version that a wipe has taken out of the index counts as
// absent: subtracting it again would spoil the statistics of the others. A merged entity stays out
// of the index, whatever becomes of its record.
Result<> maintain_element_postings(ApplyContext& ctx, const Uuid16& element, ElementRef before,
                                   ElementRef after);

// Both rows of an element's docid, if it has one.
Result<> delete_docid_row(ApplyContext& ctx, const Uuid16& element);

Result<> maintain_labels(ApplyContext& ctx, const Uuid16& node, std::span<const uint32_t> before,
                         std::span<const uint32_t> after);

// From the episodes to the edges that they contributed to.
Result<> maintain_ref_index(ApplyContext& ctx, const Uuid16& edge, std::span<const Bytes> before,
                            std::span<const Bytes> after);

Result<bool> stored_node_exists(ApplyContext& ctx, const Uuid16& node);

// Logs that an edge is skipped since an endpoint is missing, as it is on every replica.
void report_dangling_edge(std::string_view missing, uint32_t shard, const Uuid16& edge,
                          const storage::EdgeEnds& ends);

}  // namespace kelbrant::graph
