#include "graph/apply/row_effects.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/text/hex.h"
#include "graph/apply/checks.h"
#include "graph/learning/transitions.h"
#include "graph/queues/pending.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

using Nonce = std::array<uint8_t, 32>;

// The message that an effect must carry.
template <typename Message>
Result<const Message*> required(const std::optional<Message>& message, std::string_view if_absent) {
  if (!message) return fail(invalid_batch(if_absent));
  return &*message;
}

Result<Nonce> checked_nonce(ByteView bytes, std::string_view if_wrong) {
  Nonce nonce;
  if (bytes.size() != nonce.size()) return fail(invalid_batch(if_wrong));
  bytes.copy(reinterpret_cast<char*>(nonce.data()), nonce.size());
  return nonce;
}

template <wire::Message Record>
Result<> put_record(ApplyContext& ctx, Cf family, ByteView key, const Record& record) {
  return ctx.txn.put(ctx.store[family], key, wire::encode(record));
}

void report_dropped_enrichment(const Uuid16& episode, pb::EnrichState expected,
                               std::optional<pb::EnrichState> stored, pb::EnrichState dropped) {
  static std::atomic<uint64_t> count = 0;
  const uint64_t n = count.fetch_add(1, std::memory_order_relaxed) + 1;
  if (!std::has_single_bit(n) && n % 1024 != 0) return;
  log_line(
      "enrichment write REJECTED (occurrence {}): episode {} was built against state {} but the "
      "stored checkpoint is at {} — the write (to state {}) was dropped rather than rewinding it. "
      "Two writers are racing this episode; expect a second flush of its group, a streaming lane, "
      "or a node that has not yet learned it lost leadership.",
      n, to_hex(episode.view()), std::to_underlying(expected),
      stored ? std::to_string(std::to_underlying(*stored)) : "absent", std::to_underlying(dropped));
}

struct StoredCheckpoint {
  pb::EnrichState state;
  Key pending_key;  // of the row that it has in `enrich_pending` while it waits
};

Result<std::optional<StoredCheckpoint>> stored_checkpoint(ApplyContext& ctx,
                                                          const Uuid16& episode) {
  const auto row = TRY(ctx.find(Cf::kEnrichment, keys::enrichment_key(ctx.shard, episode)));
  if (!row) return std::nullopt;
  const auto header = wire::decode<pb::EnrichCheckpointHeaderProjection>(*row);
  if (!header) {
    return fail(malformed("stored enrichment checkpoint does not decode"));
  }
  return StoredCheckpoint{header->state, pending_key(ctx.shard, episode, *header)};
}

// Whoever may search can name ever new sessions, so a group keeps the manifests of 16,384 at most.
// Those whose uuids begin with the same byte share 64 places, and a new one takes that of the
// oldest: to find it costs the same in any group.
Result<> make_room_for_manifest(ApplyContext& ctx, const Key& key) {
  constexpr size_t kPlaces = 64;
  const ByteView neighbours = key.view().substr(0, keys::kShardSize + Uuid16::kSize + 1);
  std::vector<std::pair<uint64_t, Bytes>> written;
  TRY(storage::scan_prefix(ctx.txn, ctx.store[Cf::kContextManifest], neighbours,
                           [&](ByteView neighbour, ByteView manifest) {
                             written.emplace_back(manifest_log_index(manifest), neighbour);
                           }));
  if (written.size() < kPlaces) return {};
  return ctx.txn.remove(ctx.store[Cf::kContextManifest], std::ranges::min(written).second);
}

}  // namespace

Result<> put_challenge(ApplyContext& ctx, const pb::PutChallenge& effect) {
  const auto* challenge = TRY(required(effect.challenge, "put_challenge has no challenge"));
  const Nonce nonce = TRY(checked_nonce(challenge->nonce, "challenge nonce is not 32 bytes"));
  return put_record(ctx, Cf::kChallenges, keys::challenge_key(ctx.shard, nonce), *challenge);
}

Result<> purge_challenges(ApplyContext& ctx, const pb::PurgeChallenges& effect) {
  for (const Bytes& bytes : effect.nonces) {
    const Nonce nonce = TRY(checked_nonce(bytes, "purge_challenges nonce is not 32 bytes"));
    TRY(ctx.txn.remove(ctx.store[Cf::kChallenges], keys::challenge_key(ctx.shard, nonce)));
  }
  return {};
}

Result<> put_dream_coeffs(ApplyContext& ctx, const pb::PutDreamCoeffs& effect) {
  const auto* coeffs = TRY(required(effect.coeffs, "put_dream_coeffs has no coeffs"));
  const Key key = keys::dream_coeffs_key(ctx.shard, storage::group_digest(effect.group_id));
  return put_record(ctx, Cf::kDreamJobs, key, *coeffs);
}

Result<> put_dream_job(ApplyContext& ctx, const pb::PutDreamJob& effect) {
  const Uuid16 uuid = TRY(checked_uuid(effect.job_uuid));
  const auto* job = TRY(required(effect.job, "put_dream_job has no job"));
  return put_record(ctx, Cf::kDreamJobs, keys::dream_job_key(ctx.shard, uuid), *job);
}

Result<> put_context_manifest(ApplyContext& ctx, const pb::PutContextManifest& effect) {
  const Uuid16 session = TRY(checked_uuid(effect.session_uuid));
  const auto* manifest = TRY(required(effect.manifest, "put_context_manifest has no manifest"));
  rivize::ColumnFamily& manifests = ctx.store[Cf::kContextManifest];
  const storage::GroupDigest group = storage::group_digest(effect.group_id);
  const Key key = keys::context_manifest_key(ctx.shard, group, session);
  if (!TRY(ctx.txn.find(manifests, key))) TRY(make_room_for_manifest(ctx, key));
  return ctx.txn.put(manifests, key, encode_manifest(*manifest, ctx.log_index));
}

Result<> put_p_trans_m(ApplyContext& ctx, const pb::PutPTransM& effect) {
  const Uuid16 from = TRY(checked_uuid(effect.from_uuid));
  const Uuid16 to = TRY(checked_uuid(effect.to_uuid));
  return ctx.txn.put(ctx.store[Cf::kPTransM], keys::p_trans_m_key(ctx.shard, from, to),
                     encode_count(effect.count));
}

Result<> put_fusion_weights(ApplyContext& ctx, const pb::PutFusionWeights& effect) {
  const auto* weights = TRY(required(effect.weights, "put_fusion_weights has no weights"));
  const Key key = keys::fusion_w_key(ctx.shard, storage::group_digest(effect.group_id));
  return put_record(ctx, Cf::kFusionW, key, *weights);
}

Result<> put_trigger_sub(ApplyContext& ctx, const pb::PutTriggerSub& effect) {
  const auto* sub = TRY(required(effect.sub, "put_trigger_sub has no sub"));
  const Uuid16 uuid = TRY(checked_uuid(sub->sub_uuid));
  return put_record(ctx, Cf::kTrigSubs, keys::trig_sub_key(ctx.shard, uuid), *sub);
}

Result<> delete_trigger_sub(ApplyContext& ctx, const pb::DeleteTriggerSub& effect) {
  const Uuid16 uuid = TRY(checked_uuid(effect.sub_uuid));
  return ctx.txn.remove(ctx.store[Cf::kTrigSubs], keys::trig_sub_key(ctx.shard, uuid));
}

Result<> put_tree_ordinal(ApplyContext& ctx, const pb::PutTreeOrdinal& effect) {
  const Uuid16 parent = TRY(checked_uuid(effect.parent_uuid));
  const Uuid16 child = TRY(checked_uuid(effect.child_uuid));
  return ctx.txn.put(ctx.store[Cf::kOrdTree], keys::ord_tree_key(ctx.shard, parent, child),
                     Key::of(effect.ordinal));
}

Result<> append_session_message(ApplyContext& ctx, const pb::AppendSessionMessage& effect) {
  const Uuid16 session = TRY(checked_uuid(effect.session_uuid));
  const auto* message = TRY(required(effect.message, "append_session_message has no message"));
  return put_record(ctx, Cf::kSessionBuffer, keys::session_msg_key(ctx.shard, session, effect.seq),
                    *message);
}

Result<> put_unique_entity(ApplyContext& ctx, const pb::PutUniqueEntity& effect) {
  const Uuid16 uuid = TRY(checked_uuid(effect.uuid));
  const Key key = keys::unique_entity_key(ctx.shard, effect.group_id, effect.normalized_name);
  return ctx.txn.put(ctx.store[Cf::kXRange], key, uuid.view());
}

Result<> put_enrichment(ApplyContext& ctx, const pb::PutEnrichment& effect) {
  const Uuid16 episode = TRY(checked_uuid(effect.episode_uuid));
  const auto* checkpoint = TRY(required(effect.checkpoint, "put_enrichment has no checkpoint"));
  auto found = stored_checkpoint(ctx, episode);
  // A write without `expect_state` replaces whatever is there, so it can also repair a damaged row.
  if (!effect.expect_state && !found && found.error().code() == Error::kDamaged) {
    found = std::nullopt;
  }
  const std::optional<StoredCheckpoint> stored = TRY(std::move(found));
  if (effect.expect_state) {
    const auto state = stored ? std::optional(stored->state) : std::nullopt;
    if (state != effect.expect_state) {
      if (ctx.purpose == Purpose::kCommit) {
        report_dropped_enrichment(episode, *effect.expect_state, state, checkpoint->state);
      }
      return {};
    }
  }
  // An episode that has moved to another session would wait in the old one for ever.
  if (stored && stored->pending_key != pending_key(ctx.shard, episode, *checkpoint)) {
    TRY(ctx.txn.remove(ctx.store[Cf::kEnrichPending], stored->pending_key));
  }
  TRY(put_record(ctx, Cf::kEnrichment, keys::enrichment_key(ctx.shard, episode), *checkpoint));
  return maintain_pending_in_txn(ctx, episode, *checkpoint);
}

}  // namespace kelbrant::graph
