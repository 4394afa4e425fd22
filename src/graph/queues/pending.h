// The queue of episodes that wait for enrichment. It has a lane for each session, with the
// session's waiting episodes in order. An episode waits until it is enriched or has failed, unless
// enrichment is disabled for it.
//
// The rows are an index that is derived from the checkpoints, and no snapshot contains them.
// Reading it costs at most one seek for each lane, however many episodes wait there.

#pragma once

#include <cstdint>
#include <map>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "graph/error.h"
#include "graph/types.h"
#include "wire/pb/records.h"

namespace kelbrant::graph {

// Takes a checkpoint or its header projection.
bool is_waiting(const auto& checkpoint) {
  return checkpoint.state != pb::EnrichState::kEnriched &&
         checkpoint.state != pb::EnrichState::kFailed &&
         checkpoint.enrich_mode != pb::EnrichMode::kDisabled;
}

// The key of an episode's row. Takes the same.
Key pending_key(uint32_t shard, const Uuid16& episode, const auto& checkpoint) {
  return keys::enrich_pending_key(shard, checkpoint.group_id, checkpoint.session_uuid,
                                  checkpoint.seq, episode);
}

// Keeps an episode's row in step with the checkpoint that the same transaction writes. If the
// checkpoint's group, session or sequence has changed, the caller removes the old row, which has
// another key. The row is written even if it was right already: by it `PendingLanes` learns that
// the checkpoint has changed.
Result<> maintain_pending_in_txn(const ShardView& at, const Uuid16& episode,
                                 const pb::EnrichCheckpoint& checkpoint);

// Makes the index agree with the checkpoints in one commit, and returns how many episodes wait. It
// writes only rows that are wrong, so it can conflict with the apply thread only over these.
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

// The lanes of one shard, for the scheduler that asks for them many times a second. It caches the
// head of each lane between calls, and reads again only lanes that a commit has touched since. Each
// answer shows the store at one moment during the call. Not thread-safe. The store must outlive it.
class PendingLanes {
 public:
  PendingLanes(const Store& store, uint32_t shard) : store_(store), shard_(shard) {}

  // One entry for each lane, ordered by the group's hash and then by session. A lane begins at its
  // first row that still has a checkpoint.
  Result<std::vector<PendingFrontier>> pending_frontier();

  // The lanes whose group begins with `group_prefix`, with their lengths, counted up to `cap` but
  // at least to 1.
  Result<std::vector<PendingBacklog>> pending_backlog(std::string_view group_prefix, uint64_t cap);

 private:
  struct Lane {
    keys::PendingEpisode first;
    uint64_t length = 1;
    std::optional<std::pmr::string> checkpoint;  // as stored; none if no row has one
  };

  Result<> catch_up(uint64_t cap);
  std::optional<std::map<Key, Key>> touched_lanes(rivize::Txn& txn, rivize::Moment since) const;
  Result<> read_lanes(rivize::Txn& txn, ByteView prefix, ByteView first);
  Result<> read_head(rivize::Iterator& rows, ByteView prefix, Lane& lane) const;
  Result<> read_first_checkpoint(rivize::Txn& txn, ByteView prefix, Lane& lane);

  const Store& store_;
  const uint32_t shard_;

  // Every call walks all lanes, so a pool of their own keeps them close together in memory.
  std::pmr::unsynchronized_pool_resource memory_;
  std::pmr::map<Key, Lane> lanes_{&memory_};  // by their prefixes
  uint64_t cap_ = 1;                     // lanes are counted up to this: the largest cap asked for
  std::optional<rivize::Moment> as_of_;  // none while `lanes_` is incomplete
};

}  // namespace kelbrant::graph
