#include "graph/apply/preflight.h"

#include <utility>

#include "graph/apply/authorize.h"
#include "graph/apply/packs/batches.h"
#include "graph/apply/packs/receipts.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

// Fails unless the batch is for this shard and has this write origin.
Result<> check_boundary(uint32_t shard, const pb::EffectsBatch& batch, pb::WriteOrigin origin) {
  if (batch.shard_id != shard) return fail(GraphError::shard_mismatch(shard, batch.shard_id));
  if (batch.write_origin == origin) return {};
  const int32_t found = std::to_underlying(batch.write_origin);
  return fail(wire::is_known(batch.write_origin) ? GraphError::privileged_write_origin(found)
                                                 : GraphError::unknown_write_origin(found));
}

}  // namespace

Result<> preflight_normal_batch(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                                IncidenceMemory& verified) {
  TRY(check_boundary(shard, batch, pb::WriteOrigin::kNormal));
  rivize::Txn txn = store.begin();
  const Tokenizer tokenizer{};
  ApplyContext ctx{.txn = txn,
                   .store = store,
                   .shard = shard,
                   .write_origin = batch.write_origin,
                   .log_index = 0,
                   .tokenizer = tokenizer,
                   .verified = verified};
  for (const pb::Effect& effect : batch.effects) {
    if (effect.op.arm() == pb::Effect::Op::kNone) return fail(GraphError::empty_effect());
    TRY(authorize_graph_mutation_at_depth(ctx, effect, 0));
  }
  return {};
}

Result<> preflight_pack_batch(const Store& store, uint32_t shard, const pb::EffectsBatch& batch,
                              pb::WriteOrigin origin) {
  TRY(check_boundary(shard, batch, origin));
  TRY(validate_privileged_batch_shape(batch));
  rivize::Txn txn = store.begin();
  if (origin == pb::WriteOrigin::kPackCleanup &&
      TRY(read_pack_cleanup_receipt(txn, store, shard, batch))) {
    return {};
  }
  return validate_privileged_batch_state(txn, store, shard, batch);
}

}  // namespace kelbrant::graph
