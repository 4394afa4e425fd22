// Nodes and edges by their uuids or by their group, and nodes by unique name. Records come back
// whatever their access tags and times.

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/function_ref.h"
#include "graph/error.h"
#include "graph/types.h"
#include "storage/keys.h"
#include "storage/scan.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// The largest encoded node or edge. Writes of larger ones are refused.
inline constexpr size_t kMaxRecordSize = 1 << 20;

Result<std::optional<pb::NodeRecord>> get_node(const ShardView& at, const Uuid16& node);
Result<std::optional<pb::EdgeRecord>> get_edge(const ShardView& at, const Uuid16& edge);

// Whether the record exists, without decoding it.
Result<bool> has_node(const ShardView& at, const Uuid16& node);
Result<bool> has_element(const ShardView& at, const Uuid16& element);

struct GroupList {
  std::string_view group_id;
  storage::ElementKind kind = storage::ElementKind::kNode;
  uint16_t label = keys::kAnyLabel;  // only the nodes that carry it
  std::optional<Uuid16> after = {};  // only what comes behind this one
};

// Shows the records of a group in the order of their uuids, without a look at those of others. A
// record's view holds until the visitor uses the transaction.
Result<> scan_group(
    const ShardView& at, const GroupList& list,
    FunctionRef<Result<storage::Walk>(const Uuid16& element, ByteView record)> visit);

// The entity that holds a unique name in a group, given the name as it was indexed. The index entry
// of a deleted entity stays behind, and is ignored.
Result<std::optional<Uuid16>> get_unique_entity(const Store& store, uint32_t shard,
                                                std::string_view group_id, std::string_view name);

}  // namespace kelbrant::graph
