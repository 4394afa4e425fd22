#include "graph/apply/batch.h"

#include <optional>

#include "graph/apply/packs/batches.h"
#include "graph/apply/packs/receipts.h"
#include "graph/dedup.h"

namespace kelbrant::graph {
namespace {

// Everything but the marker, in the caller's transaction.
Result<ApplyReply> apply_batch_in_txn(rivize::Txn& txn, const Store& store, uint32_t shard,
                                      uint64_t index, const pb::EffectsBatch& batch,
                                      const Tokenizer& tokenizer, IncidenceMemory& verified) {
  if (batch.shard_id != shard) return fail(GraphError::shard_mismatch(shard, batch.shard_id));
  const bool is_cleanup =
      batch.write_origin == pb::WriteOrigin::kPackCleanup && !batch.request_id.empty();
  if (batch.write_origin != pb::WriteOrigin::kNormal) {
    TRY(validate_privileged_batch_shape(batch));
    if (is_cleanup) {
      if (const auto reply = TRY(read_pack_cleanup_receipt(txn, store, shard, batch))) {
        return *reply;
      }
    }
    TRY(validate_privileged_batch_state(txn, store, shard, batch));
  }
  if (!batch.request_id.empty()) {
    if (const auto reply =
            TRY(dedup::check(txn, store, shard, batch.request_id, batch.created_at_us))) {
      return *reply;
    }
  }
  ApplyContext ctx{.txn = txn,
                   .store = store,
                   .shard = shard,
                   .write_origin = batch.write_origin,
                   .log_index = index,
                   .tokenizer = tokenizer,
                   .verified = verified};
  for (const pb::Effect& effect : batch.effects) {
    if (effect.op.arm() == pb::Effect::Op::kNone) return fail(GraphError::empty_effect());
    TRY(apply_op(ctx, effect, 0));
    TRY(ctx.budget.check_writes(txn));
  }

  const ApplyReply reply{index, static_cast<uint32_t>(batch.effects.size())};
  if (is_cleanup) TRY(record_pack_cleanup_receipt(txn, store, shard, batch, reply));
  if (!batch.request_id.empty()) {
    TRY(dedup::record(txn, store, shard, batch.request_id, reply, batch.created_at_us,
                      batch.request));
  }
  return reply;
}

}  // namespace

Result<ApplyReply> StateMachine::apply_committed(const Store& store, uint32_t shard,
                                                 const AppliedMarker& marker,
                                                 const pb::EffectsBatch& batch) {
  // This isolation level has no conflicts. Other threads of this node write some of the same rows,
  // as when a search counts its hits, and a failed commit would stop the shard.
  rivize::Txn txn = store.begin(rivize::IsolationLevel::kRepeatableRead);
  const ApplyReply reply =
      TRY(apply_batch_in_txn(txn, store, shard, marker.index, batch, tokenizer_, verified_));
  TRY(write_applied_marker(txn, store, shard, marker));
  TRY(feed_.commit(txn, store, marker.index));
  return reply;
}

void StateMachine::forget_all() {
  verified_.forget_all();
  feed_.tell_replaced();
}

}  // namespace kelbrant::graph
