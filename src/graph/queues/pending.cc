#include "graph/queues/pending.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/function_ref.h"
#include "graph/queues/checkpoints.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

// These two take a checkpoint or its header projection.

bool is_waiting(const auto& checkpoint) {
  return checkpoint.state != pb::EnrichState::kEnriched &&
         checkpoint.state != pb::EnrichState::kFailed &&
         checkpoint.enrich_mode != pb::EnrichMode::kDisabled;
}

Key pending_key(uint32_t shard, const Uuid16& episode, const auto& checkpoint) {
  return keys::enrich_pending_key(shard, checkpoint.group_id, checkpoint.session_uuid,
                                  checkpoint.seq, episode);
}

rivize::Iterator index_rows(rivize::Txn& txn, const Store& store, uint32_t shard) {
  return storage::prefix_iterator(txn, store[Cf::kEnrichPending],
                                  keys::enrich_pending_prefix(shard));
}

Result<> index_status(const rivize::Iterator& rows) {
  if (!rows.status()) return fail(GraphError::malformed("enrich_pending scan faulted"));
  return {};
}

// The keys that the index should have, in order.
Result<std::vector<Bytes>> waiting_keys(rivize::Txn& txn, const Store& store, uint32_t shard) {
  std::vector<Bytes> waiting;
  rivize::Iterator rows =
      storage::prefix_iterator(txn, store[Cf::kEnrichment], keys::enrichment_prefix(shard));
  for (rows.seek_to_first(); rows.valid(); rows.next()) {
    const Uuid16 episode = TRY(checkpoint_episode(rows.key()));
    const auto header = TRY(wire::decode<pb::EnrichCheckpointHeaderProjection>(rows.value()));
    if (is_waiting(header)) waiting.push_back(pending_key(shard, episode, header).to_bytes());
  }
  if (!rows.status()) return fail(GraphError::malformed("enrichment scan faulted"));
  std::ranges::sort(waiting);
  return waiting;
}

Result<uint64_t> try_rebuild(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  rivize::ColumnFamily& index = store[Cf::kEnrichPending];
  const std::vector<Bytes> waiting = TRY(waiting_keys(txn, store, shard));

  rivize::Iterator rows = index_rows(txn, store, shard);
  rows.seek_to_first();
  for (const Bytes& key : waiting) {
    for (; rows.valid() && rows.key() < key; rows.next()) TRY(txn.remove(index, rows.key()));
    if (rows.valid() && rows.key() == key) {
      rows.next();
    } else {
      TRY(txn.put(index, key, {}));
    }
  }
  for (; rows.valid(); rows.next()) TRY(txn.remove(index, rows.key()));
  TRY(index_status(rows));
  TRY(txn.commit());
  return waiting.size();
}

struct Lane {
  Key prefix;
  keys::PendingEpisode first;
  uint64_t length = 1;
};

Result<keys::PendingEpisode> episode_at(const rivize::Iterator& rows) {
  const std::optional<keys::PendingEpisode> episode = keys::enrich_pending_parts(rows.key());
  if (!episode) return fail(GraphError::malformed("enrich_pending key shape"));
  return *episode;
}

// The lane from the current row on, counted up to `cap`.
Result<Lane> read_lane(rivize::Iterator& rows, uint64_t cap) {
  const keys::PendingEpisode first = TRY(episode_at(rows));
  Lane lane{Key::of(rows.key().substr(0, keys::kEnrichPendingLaneSize)), first};
  for (; lane.length < cap; ++lane.length) {
    rows.next();
    if (!rows.valid() || !rows.key().starts_with(lane.prefix.view())) break;
  }
  return lane;
}

// The checkpoint of the lane's first row that has one. The lane is cut to begin there.
Result<std::optional<pb::EnrichCheckpoint>> first_checkpoint(rivize::Txn& txn, const Store& store,
                                                             uint32_t shard, uint64_t cap,
                                                             Lane& lane) {
  auto checkpoint = read_checkpoint(txn, store, shard, lane.first.episode);
  if (!checkpoint || *checkpoint) return checkpoint;

  rivize::Iterator rows = storage::prefix_iterator(txn, store[Cf::kEnrichPending], lane.prefix);
  for (rows.seek_to_first(); rows.valid(); rows.next()) {
    checkpoint = TRY(read_checkpoint(txn, store, shard, TRY(episode_at(rows)).episode));
    if (!*checkpoint) continue;
    lane = TRY(read_lane(rows, cap));
    break;
  }
  TRY(index_status(rows));
  return checkpoint;
}

void prefetch_checkpoints(rivize::Txn& txn, const Store& store, uint32_t shard,
                          const std::vector<Lane>& lanes) {
  std::vector<Key> keys;
  keys.reserve(lanes.size());
  for (const Lane& lane : lanes) keys.push_back(keys::enrichment_key(shard, lane.first.episode));
  txn.prefetch(store[Cf::kEnrichment], std::vector<ByteView>(keys.begin(), keys.end()));
}

// Shows each lane that passes the prefix, with its first checkpoint. The checkpoints lie all over
// their family, so they are read for a batch of lanes at a time.
Result<> visit_lanes(const Store& store, uint32_t shard, std::string_view group_prefix,
                     uint64_t cap, FunctionRef<void(const Lane&, pb::EnrichCheckpoint&&)> visit) {
  rivize::Txn txn = store.begin();
  rivize::Iterator rows = index_rows(txn, store, shard);
  rows.seek_to_first();
  std::vector<Lane> lanes;
  for (bool more = rows.valid(); more; lanes.clear()) {
    while (more && lanes.size() < rivize::Txn::kPrefetchedKeys) {
      lanes.push_back(TRY(read_lane(rows, cap)));
      const std::optional<Key> next_lane = storage::prefix_end(lanes.back().prefix);
      if (next_lane) rows.seek(*next_lane);
      more = next_lane && rows.valid();
    }
    prefetch_checkpoints(txn, store, shard, lanes);
    for (Lane& lane : lanes) {
      auto checkpoint = TRY(first_checkpoint(txn, store, shard, cap, lane));
      if (checkpoint && checkpoint->group_id.starts_with(group_prefix)) {
        visit(lane, std::move(*checkpoint));
      }
    }
  }
  return index_status(rows);
}

}  // namespace

Result<> maintain_pending_in_txn(rivize::Txn& txn, const Store& store, uint32_t shard,
                                 const Uuid16& episode, const pb::EnrichCheckpoint& checkpoint) {
  const Key key = pending_key(shard, episode, checkpoint);
  rivize::ColumnFamily& index = store[Cf::kEnrichPending];
  return is_waiting(checkpoint) ? txn.put(index, key, {}) : txn.remove(index, key);
}

Result<uint64_t> rebuild_pending(const Store& store, uint32_t shard) {
  // Whoever wins a conflict has put the row right, so each round has fewer left to write.
  while (true) {
    Result<uint64_t> waiting = try_rebuild(store, shard);
    if (waiting || waiting.error().engine_kind() != rivize::VeskError::Kind::kConflict) {
      return waiting;
    }
  }
}

Result<std::vector<PendingFrontier>> pending_frontier(const Store& store, uint32_t shard,
                                                      std::string_view group_prefix) {
  std::vector<PendingFrontier> frontier;
  TRY(visit_lanes(store, shard, group_prefix, 1,
                  [&](const Lane& lane, pb::EnrichCheckpoint&& checkpoint) {
                    frontier.push_back({checkpoint.group_id, checkpoint.session_uuid,
                                        std::move(checkpoint), lane.first.episode, lane.first.seq});
                  }));
  return frontier;
}

Result<std::vector<PendingBacklog>> pending_backlog(const Store& store, uint32_t shard,
                                                    std::string_view group_prefix, uint64_t cap) {
  std::vector<PendingBacklog> backlog;
  TRY(visit_lanes(
      store, shard, group_prefix, cap, [&](const Lane& lane, pb::EnrichCheckpoint&& checkpoint) {
        backlog.push_back(
            {std::move(checkpoint.group_id), std::move(checkpoint.session_uuid), lane.length});
      }));
  return backlog;
}

}  // namespace kelbrant::graph
