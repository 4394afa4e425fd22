#include "graph/apply/batch.h"

#include <optional>
#include <utility>

#include "base/threads/computing_turn.h"
#include "graph/apply/new_names.h"
#include "graph/apply/packs/batches.h"
#include "graph/apply/packs/cleanup.h"
#include "graph/dedup.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

// Whether the batch ends the removal of a pack. Such a batch is answered by its receipt for ever.
bool has_receipt(const pb::EffectsBatch& batch) {
  return batch.write_origin == pb::WriteOrigin::kPackCleanup && !batch.request_id.empty();
}

// Everything but the marker, in the caller's transaction.
Result<ApplyReply> apply_in(const ShardView& at, uint64_t index, const pb::EffectsBatch& batch,
                            Purpose purpose, uint64_t max_writes) {
  if (batch.shard_id != at.shard) return fail(shard_mismatch(at.shard, batch.shard_id));
  if (batch.write_origin != pb::WriteOrigin::kNormal) {
    TRY(check_pack_batch(at, batch));
  }
  if (has_receipt(batch)) {
    if (const auto reply = TRY(read_pack_cleanup_receipt(at, batch))) return *reply;
  }
  if (!batch.request_id.empty()) {
    if (const auto reply = TRY(dedup::check(at, batch.request_id, batch.created_at_us))) {
      return *reply;
    }
  }
  ApplyContext ctx{at, batch.write_origin, index, purpose, max_writes};
  TRY(put_names(ctx, {.labels = batch.interned, .etypes = batch.interned_etypes}));
  for (const pb::Effect& effect : batch.effects) {
    TRY(apply_op(ctx, effect, 0));
    TRY(check_writes(ctx));
  }
  // Before the commit: whoever sees a record also knows its names.
  if (purpose == Purpose::kCommit) at.store.names().add(ctx.new_names);

  const ApplyReply reply{index, static_cast<uint32_t>(batch.effects.size())};
  if (has_receipt(batch)) TRY(record_pack_cleanup_receipt(at, batch, reply));
  if (!batch.request_id.empty()) {
    TRY(dedup::record(at, batch.request_id, reply, batch.created_at_us, batch.request));
  }
  return reply;
}

Result<> check_origin(const pb::EffectsBatch& batch, pb::WriteOrigin origin) {
  if (batch.write_origin == origin) return {};
  if (origin != pb::WriteOrigin::kNormal) {
    if (batch.write_origin == pb::WriteOrigin::kNormal) {
      return fail(invalid_batch("privileged Pack boundary requires privileged origin"));
    }
    return fail(invalid_batch(origin == pb::WriteOrigin::kPackInstall
                                  ? "invalid pack installer batch authority"
                                  : "invalid pack cleanup batch authority"));
  }
  const int32_t found = std::to_underlying(batch.write_origin);
  return fail(wire::is_known(batch.write_origin) ? privileged_write_origin(found)
                                                 : unknown_write_origin(found));
}

}  // namespace

Result<ApplyReply> StateMachine::apply_committed(const Store& store, uint32_t shard,
                                                 const AppliedMarker& marker,
                                                 const pb::EffectsBatch& batch) {
  // This isolation level has no conflicts. Other threads of this node write some of the same rows,
  // as when a search counts its hits, and a failed commit would stop the shard.
  rivize::Txn txn = store.begin(rivize::IsolationLevel::kRepeatableRead);
  const ApplyReply reply =
      TRY(apply_in({txn, store, shard}, marker.index, batch, Purpose::kCommit, kMaxWrites));
  TRY(write_applied_marker({txn, store, shard}, marker));
  TRY(feed_.commit(txn, store, marker.index));
  return reply;
}

Result<> StateMachine::preflight(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                                 pb::WriteOrigin origin, Callers callers) {
  TRY(check_origin(batch, origin));
  const auto run = [&](Purpose purpose, uint64_t max_writes) -> Result<> {
    rivize::Txn txn = store.begin(rivize::IsolationLevel::kRepeatableRead);
    TRY(apply_in({txn, store, shard}, 0, batch, purpose, max_writes));
    return {};
  };
  const auto is_too_large = [](const Result<>& tried) {
    return !tried && tried.error().code() == Error::kResourceExhausted;
  };
  const auto run_whole = [&] {
    const Result<> estimated = run(Purpose::kEstimate, kMaxWrites);
    return is_too_large(estimated) ? run(Purpose::kTrial, kMaxWrites) : estimated;
  };
  if (callers == Callers::kOne) return run_whole();
  constexpr uint64_t kSmall = 4 << 20;
  const Result<> tried = run(Purpose::kEstimate, kSmall);
  if (!is_too_large(tried)) return tried;
  const Slots::Slot turn = large_trials_.wait(ComputingTurn::caller());
  return run_whole();
}

}  // namespace kelbrant::graph
