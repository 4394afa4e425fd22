// The index of the episodes that wait for enrichment, in lanes: the waiting episodes of one
// session, in the session's order. An episode waits until it is enriched or has failed, unless
// enrichment is disabled for it.
//
// The index is derived from the checkpoints and travels in no snapshot. Reading it costs one seek
// for each lane, however many episodes wait there.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// Keeps an episode's row in step with the checkpoint that the same transaction writes. The group,
// session and sequence of a checkpoint never change, so neither does the row's key.
Result<> maintain_pending_in_txn(rivize::Txn& txn, const Store& store, uint32_t shard,
                                 const Uuid16& episode, const pb::EnrichCheckpoint& checkpoint);

// Makes the index agree with the checkpoints in one commit, and returns how many episodes wait.
// It writes only rows that are wrong, so it can conflict with the apply thread over no others.
Result<uint64_t> rebuild_pending(const Store& store, uint32_t shard);

// A lane's first episode.
struct PendingFrontier {
  std::string group_id;
  Bytes session_uuid;
  pb::EnrichCheckpoint checkpoint;
  Uuid16 episode;
  uint64_t seq = 0;
};

struct PendingBacklog {
  std::string group_id;
  Bytes session_uuid;
  uint64_t pending = 0;

  bool operator==(const PendingBacklog&) const = default;
};

// One entry for each lane whose group begins with `group_prefix`, ordered by the group's hash and
// then by session. A lane begins at its first row that still has a checkpoint.
Result<std::vector<PendingFrontier>> pending_frontier(const Store& store, uint32_t shard,
                                                      std::string_view group_prefix = {});

// The same lanes with their lengths, counted up to `cap` but at least to 1.
Result<std::vector<PendingBacklog>> pending_backlog(const Store& store, uint32_t shard,
                                                    std::string_view group_prefix, uint64_t cap);

}  // namespace kelbrant::graph
