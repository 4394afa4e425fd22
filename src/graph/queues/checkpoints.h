// The enrichment checkpoints of a shard: one row for each episode, which says how far its
// enrichment has come. Lists are in the order of the episodes' uuids.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/effects.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

Result<std::optional<pb::EnrichCheckpoint>> read_checkpoint(const ShardView& at,
                                                            const Uuid16& episode);
Result<std::optional<pb::EnrichCheckpoint>> get_enrichment(const Store& store, uint32_t shard,
                                                           const Uuid16& episode);

// For a batch that deletes a node: if that is a turn whose facts are not in the graph yet, or that
// has failed, the effect that ends its enrichment. Must be called inside the write gate.
Result<std::optional<pb::Effect>> end_enrichment_of_deleted(const ShardView& at,
                                                            const Uuid16& node);

// The episode that a key of `enrichment` names.
Result<Uuid16> checkpoint_episode(ByteView key);

// A checkpoint without its large fields.
struct EnrichmentCheckpointHeader {
  Uuid16 episode_uuid;
  pb::EnrichState state{};
  uint32_t attempt = 0;
  std::optional<pb::Lease> lease;
  Bytes session_uuid;
  uint64_t seq = 0;
  std::string group_id;
  pb::EnrichMode enrich_mode{};
  // Empty unless the enrichment has failed.
  std::string last_error;

  bool operator==(const EnrichmentCheckpointHeader&) const = default;
};

struct EnrichmentCheckpointPage {
  std::vector<EnrichmentCheckpointHeader> headers;
  // The log position that the headers belong to.
  uint64_t applied_index = 0;
  // Where the next page begins, if there is one.
  std::optional<Uuid16> next_after;
};

// Up to `limit` headers of one group. The rows of other groups are read and passed over.
Result<EnrichmentCheckpointPage> scan_enrichment_checkpoint_headers(
    const ShardView& at, std::string_view group_id, const std::optional<Uuid16>& after,
    uint64_t limit);

}  // namespace kelbrant::graph
