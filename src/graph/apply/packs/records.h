// Records that belong to an installed pack. Ordinary writes must not touch them; what a scope holds
// is listed and counted, so that it can be removed whole.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "graph/apply/context.h"

namespace kelbrant::graph {

// Whether a record with this access tag belongs to a pack. False for a malformed tag.
bool is_of_pack(ByteView acl_tag);

// Keeps a record's row in its scope's inventory in step with its access tags.
Result<> maintain_pack_record_index(ApplyContext& ctx, storage::ElementKind kind,
                                    const Uuid16& element, std::optional<ByteView> tag_before,
                                    std::optional<ByteView> tag_after);

struct PackScopeCounts {
  uint64_t nodes = 0;
  uint64_t edges = 0;

  bool operator==(const PackScopeCounts&) const = default;
};
Result<> update_pack_scope_counts(ApplyContext& ctx, const AclTag& tag, int node_delta,
                                  int edge_delta);
Result<PackScopeCounts> read_pack_scope_counts_in_txn(const ShardView& at, uint64_t scope);
Result<PackScopeCounts> read_pack_scope_counts(const Store& store, uint32_t shard, uint64_t scope);

// Whether the shard holds records of the installed pack with this group, or of any if it is empty.
Result<bool> has_pack_records(const Store& store, uint32_t shard, std::string_view group_id);

// Whether neither a record nor a chunk of the pack's file is left.
Result<bool> pack_scope_inventory_is_empty_in_txn(const ShardView& at, uint64_t scope);
Result<bool> pack_scope_inventory_is_empty(const Store& store, uint32_t shard, uint64_t scope);

}  // namespace kelbrant::graph
