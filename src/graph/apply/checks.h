// Parses and validates fields of records. A malformed field makes a batch invalid; in a stored
// record it is damage.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// For fields of a batch: the failures are those of `invalid_batch`.
Result<> require(bool condition, std::string_view text);
Result<Uuid16> checked_uuid(ByteView bytes);
Result<uint16_t> checked_schema_id(uint32_t id);  // of a label or an edge type
Result<AclTag> checked_acl_tag(ByteView bytes);

// Encodes the record for storage. Fails if it is larger than `kMaxRecordSize`.
Result<Bytes> encode_checked_node(const pb::NodeRecord& node);
Result<Bytes> encode_checked_edge(const pb::EdgeRecord& edge);

// For fields of a stored record: the failures are those of `malformed`.
Result<Uuid16> stored_uuid(ByteView bytes);
Result<AclTag> stored_acl_tag(ByteView bytes);

// Records whose fields have all been checked, and that they belong to their keys.
Result<pb::NodeRecord> decode_stored_node_at(ByteView key, ByteView value, uint32_t shard);
Result<pb::EdgeRecord> decode_stored_edge_at(ByteView key, ByteView value, uint32_t shard);
Result<std::optional<pb::NodeRecord>> stored_node(const ShardView& at, const Uuid16& node);
Result<std::optional<pb::EdgeRecord>> stored_edge(const ShardView& at, const Uuid16& edge);

// The ends of a stored edge.
Result<storage::EdgeEnds> stored_edge_ends(const pb::EdgeRecord& edge);

}  // namespace kelbrant::graph
