#include "enrich/scheduling/queue_view.h"

#include "graph/queues/checkpoints.h"
#include "storage/scan.h"

namespace kelbrant::enrich {

using graph::Uuid16;
using storage::Walk;
namespace keys = storage::keys;

Result<std::vector<MemoryOp>> first_in_queue(const exec::Engine& engine,
                                             const MemoryOpRegistry& operations,
                                             std::string_view group_id, size_t limit) {
  const graph::Store& store = engine.store();
  const uint32_t shard = engine.shard();
  const auto reasons = operations.queues.get(shard);
  const auto pipeline = operations.pipelines.get(shard);

  const auto reason_of = [&](const Uuid16& episode, bool is_first) {
    if (pipeline && pipeline->gated) return blocked_on_build(pipeline->reason);
    if (!is_first) return blocked_on_queue("an earlier turn of its session");
    const auto found = reasons ? (*reasons)->find(episode) : QueueReasons::const_iterator();
    const bool is_known = reasons && found != (*reasons)->end();
    return blocked_on_queue(is_known ? found->second : "the next look at the queue");
  };

  std::vector<MemoryOp> waiting;
  Bytes lane;
  rivize::Txn txn = store.begin();
  const auto list = [&](ByteView key, ByteView) -> Result<Walk> {
    const auto place = keys::enrich_pending_parts(key);
    if (!place) return fail(graph::malformed("enrich_pending key shape"));
    const auto checkpoint = TRY(graph::read_checkpoint({txn, store, shard}, place->episode));
    if (!checkpoint || (!group_id.empty() && checkpoint->group_id != group_id)) {
      return Walk::kContinue;
    }
    const ByteView row_lane = key.substr(0, keys::kEnrichPendingLaneSize);
    const bool is_first = row_lane != lane;
    lane = row_lane;
    if (operations.knows(place->episode)) return Walk::kContinue;
    waiting.push_back({.op_id = place->episode,
                       .kind = pb::MemoryOpKind::kEnrich,
                       .group_id = checkpoint->group_id,
                       .shard_id = shard,
                       .session_uuid = checkpoint->session_uuid,
                       .element_uuid = place->episode,
                       .state = static_cast<int32_t>(checkpoint->state),
                       .attempt = checkpoint->attempt,
                       .blocked_on = reason_of(place->episode, is_first)});
    return waiting.size() < limit ? Walk::kContinue : Walk::kStop;
  };
  const storage::Key prefix = group_id.empty() ? keys::enrich_pending_prefix(shard)
                                               : keys::enrich_pending_group_prefix(shard, group_id);
  TRY(storage::scan_prefix(txn, store[graph::Cf::kEnrichPending], prefix, list));
  return waiting;
}

}  // namespace kelbrant::enrich
