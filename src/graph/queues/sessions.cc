#include "graph/queues/sessions.h"

#include <limits>

#include "graph/episode.h"
#include "storage/scan.h"
#include "wire/codec.h"
#include "wire/pb/projections.h"

namespace kelbrant::graph {
namespace {

Result<uint64_t> turn_seq(ByteView key) {
  const std::optional<uint64_t> seq = keys::session_seq_from_key(key);
  if (!seq) return fail(malformed("session_buffer key is not 28 bytes"));
  return *seq;
}

}  // namespace

Result<> visit_newest_turns(const ShardView& at, const Uuid16& session,
                            FunctionRef<storage::Walk(uint64_t seq, pb::SessionMessage)> visit,
                            uint64_t last) {
  rivize::Iterator turns = storage::prefix_iterator(at.txn, at.store[Cf::kSessionBuffer],
                                                    keys::session_prefix(at.shard, session));
  for (turns.seek_for_prev(keys::session_msg_key(at.shard, session, last)); turns.valid();
       turns.prev()) {
    const uint64_t seq = TRY(turn_seq(turns.key()));
    if (visit(seq, TRY(wire::decode<pb::SessionMessage>(turns.value()))) == storage::Walk::kStop) {
      break;
    }
  }
  TRY(turns.status());
  return {};
}

Result<uint64_t> next_session_seq(const ShardView& at, const Uuid16& session) {
  constexpr uint64_t kLastSeq = std::numeric_limits<uint64_t>::max();
  rivize::Iterator turns = storage::prefix_iterator(at.txn, at.store[Cf::kSessionBuffer],
                                                    keys::session_prefix(at.shard, session));
  turns.seek_for_prev(keys::session_msg_key(at.shard, session, kLastSeq));
  TRY(turns.status());
  if (!turns.valid()) return 0;
  const uint64_t seq = TRY(turn_seq(turns.key()));
  // Only a forged row comes near that, and a batch may add many turns behind it.
  if (seq > kLastSeq / 2) {
    return fail(malformed("session seq overflow: more than u64::MAX turns in one session"));
  }
  return seq + 1;
}

Result<std::optional<Uuid16>> next_turn(const ShardView& at, const Uuid16& episode) {
  const auto checkpoint = TRY(at.find(Cf::kEnrichment, keys::enrichment_key(at.shard, episode)));
  if (!checkpoint) return std::nullopt;
  const auto turn = TRY(wire::decode<pb::EnrichCheckpointHeaderProjection>(*checkpoint));
  const auto session = Uuid16::from_bytes(turn.session_uuid);
  if (!session) return std::nullopt;
  const uint64_t seq = turn.seq + 1;
  const auto row = TRY(at.find(Cf::kSessionBuffer, keys::session_msg_key(at.shard, *session, seq)));
  if (!row) return std::nullopt;
  const auto next = TRY(wire::decode<pb::SessionMessage>(*row));
  return episode_uuid_from_parts(*session, seq, next.kind, next.t_ref_us, turn.group_id,
                                 next.source_description, next.content);
}

}  // namespace kelbrant::graph
