// How often one element was followed by another. Each node counts for itself (`p_trans`); from time
// to time one node's counts are copied to all replicas (`p_trans_m`), and searches read the copy.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"

namespace kelbrant::graph {

// A count is stored as one varint. A malformed value reads as 0.
Bytes encode_count(uint64_t count);
uint64_t decode_count(ByteView value);

Result<uint64_t> get_p_trans(const ShardView& at, const Uuid16& from, const Uuid16& to);

struct TransitionDelta {
  Uuid16 from;
  Uuid16 to;
  uint64_t delta = 0;
};

// Adds to this node's counts, all or none, and returns how many rows it wrote.
Result<uint64_t> flush_p_trans(const Store& store, uint32_t shard,
                               std::span<const TransitionDelta> records);

// Deletes this node's counts of the pairs.
Result<> forget_p_trans(const Store& store, uint32_t shard,
                        std::span<const std::pair<Uuid16, Uuid16>> pairs);

// The pairs that this node has seen more often than the replicated count says, which may come from
// an earlier leader: the first `limit` of them behind `after`, in the order of their keys. With
// `since`, pairs not counted from then on may be missing, which saves reading all rows.
Result<std::vector<std::pair<Uuid16, Uuid16>>> changed_transitions(
    const Store& store, uint32_t shard, std::optional<rivize::Moment> since,
    const std::optional<std::pair<Uuid16, Uuid16>>& after, size_t limit);

// What followed `from` and how often, by the replicated counts, in the order of the uuids.
Result<std::vector<std::pair<Uuid16, uint64_t>>> p_trans_m_targets(const ShardView& at,
                                                                   const Uuid16& from);

// The value of a session's row: its last results, from which its next transitions start, behind the
// log index of the search. A malformed value reads as the oldest.
Bytes encode_manifest(const pb::ContextManifest& manifest, uint64_t log_index);
uint64_t manifest_log_index(ByteView value);

// Nothing if the group has forgotten the session.
Result<std::optional<pb::ContextManifest>> get_context_manifest(const ShardView& at,
                                                                std::string_view group_id,
                                                                const Uuid16& session);

}  // namespace kelbrant::graph
