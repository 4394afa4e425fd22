#include "graph/queues/checkpoints.h"

#include <utility>

#include "base/text/utf8.h"
#include "graph/applied.h"
#include "graph/episode.h"
#include "graph/records.h"
#include "graph/rows.h"
#include "graph/takeover.h"
#include "storage/scan.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using HeaderFields = pb::EnrichCheckpointHeaderProjection;
using storage::Walk;

// A failed enrichment leaves its error where a stage's output would be.
std::string last_error_in(ByteView row) {
  const auto output = wire::decode<pb::EnrichCheckpointOutputProjection>(row);
  return output ? utf8_lossy(output->stage_output_blob) : std::string();
}

EnrichmentCheckpointHeader make_header(const Uuid16& episode, HeaderFields fields, ByteView row) {
  return {.episode_uuid = episode,
          .state = fields.state,
          .attempt = fields.attempt,
          .lease = std::move(fields.lease),
          .session_uuid = Bytes(fields.session_uuid),
          .seq = fields.seq,
          .group_id = std::string(fields.group_id),
          .enrich_mode = fields.enrich_mode,
          .last_error = fields.state == pb::EnrichState::kFailed ? last_error_in(row) : ""};
}

}  // namespace

Result<std::optional<pb::EnrichCheckpoint>> read_checkpoint(const ShardView& at,
                                                            const Uuid16& episode) {
  return get_record<pb::EnrichCheckpoint>(at.txn, at.store[Cf::kEnrichment],
                                          keys::enrichment_key(at.shard, episode));
}

Result<std::optional<pb::EnrichCheckpoint>> get_enrichment(const Store& store, uint32_t shard,
                                                           const Uuid16& episode) {
  rivize::Txn txn = store.begin();
  return read_checkpoint({txn, store, shard}, episode);
}

Result<std::optional<pb::Effect>> end_enrichment_of_deleted(const ShardView& at,
                                                            const Uuid16& node) {
  auto checkpoint = TRY(read_checkpoint(at, node));
  if (!checkpoint) return std::nullopt;
  const pb::EnrichState state = checkpoint->state;
  // Facts that are in the graph still end those that they contradict, and get their vectors.
  if (state >= pb::EnrichState::kTemporalExtracted && state != pb::EnrichState::kFailed) {
    return std::nullopt;
  }
  // Another group may have given a node of its own the same uuid.
  const auto record = TRY(get_node(at, node));
  const Bytes tag = record_acl_tag(checkpoint->filter_snapshot, checkpoint->group_id);
  if (!record || !Owner{checkpoint->group_id, tag}.owns(*record)) return std::nullopt;

  checkpoint->state = pb::EnrichState::kEnriched;
  checkpoint->stage = std::to_underlying(checkpoint->state);
  checkpoint->stage_output_blob.clear();
  checkpoint->attempt = 0;
  checkpoint->lease.reset();
  return pb::Effect::put_enrichment({.episode_uuid = node.to_bytes(),
                                     .checkpoint = *std::move(checkpoint),
                                     .expect_state = state});
}

Result<Uuid16> checkpoint_episode(ByteView key) {
  const std::optional<Uuid16> episode = keys::uuid_from_key(key);
  if (!episode) return fail(malformed("enrichment key is not shard·uuid(16)"));
  return *episode;
}

Result<EnrichmentCheckpointPage> scan_enrichment_checkpoint_headers(
    const ShardView& at, std::string_view group_id, const std::optional<Uuid16>& after,
    uint64_t limit) {
  EnrichmentCheckpointPage page;
  page.applied_index = TRY(read_applied_index_in_txn(at));
  if (limit == 0) return page;

  const auto list = [&](ByteView key, ByteView row) -> Result<Walk> {
    const Uuid16 episode = TRY(checkpoint_episode(key));
    HeaderFields fields = TRY(wire::decode<HeaderFields>(row));
    if (fields.group_id != group_id) return Walk::kContinue;
    if (page.headers.size() == limit) {
      page.next_after = page.headers.back().episode_uuid;
      return Walk::kStop;
    }
    page.headers.push_back(make_header(episode, std::move(fields), row));
    return Walk::kContinue;
  };
  rivize::ColumnFamily& family = at.store[Cf::kEnrichment];
  const Key prefix = keys::enrichment_prefix(at.shard);
  TRY(after ? storage::scan_prefix_after(at.txn, family, prefix,
                                         keys::enrichment_key(at.shard, *after), list)
            : storage::scan_prefix(at.txn, family, prefix, list));
  return page;
}

}  // namespace kelbrant::graph
