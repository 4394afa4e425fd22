#include "graph/apply/preflight.h"

#include <utility>

#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

// Fails unless the batch is for this shard and has this write origin.
Result<> check_boundary(uint32_t shard, const pb::EffectsBatch& batch, pb::WriteOrigin origin) {
  if (batch.shard_id != shard) return fail(shard_mismatch(shard, batch.shard_id));
  if (batch.write_origin == origin) return {};
  if (origin != pb::WriteOrigin::kNormal) {
    return fail(invalid_batch("write_origin is not that of the pack operation"));
  }
  const int32_t found = std::to_underlying(batch.write_origin);
  return fail(wire::is_known(batch.write_origin) ? privileged_write_origin(found)
                                                 : unknown_write_origin(found));
}

}  // namespace

Result<> preflight(StateMachine& machine, const Store& store, uint32_t shard,
                   const pb::EffectsBatch& batch, pb::WriteOrigin origin, Callers callers) {
  TRY(check_boundary(shard, batch, origin));
  if (wire::encoded_size(batch) > kMaxBatchSize) return fail(too_large_write());
  return machine.try_out(store, shard, batch, callers);
}

}  // namespace kelbrant::graph
