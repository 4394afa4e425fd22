#include "graph/apply/vectors.h"

#include <algorithm>
#include <bit>

#include "graph/apply/authorize.h"
#include "graph/apply/checks.h"
#include "graph/builtins/vector_kinds.h"
#include "wire/codec.h"

namespace kelbrant::graph {
namespace {

// A key ends with the operation's number in its batch, in two bytes. From 0xffff on, these stay at
// 0xffff and four more bytes hold the number, so that keys still sort in order.
Key next_vlog_key(ApplyContext& ctx) {
  constexpr uint64_t kLongKeys = 0xffff;
  const uint64_t seq = ctx.vector_ops;
  const Key key =
      keys::vlog_key(ctx.shard, ctx.log_index, static_cast<uint16_t>(std::min(seq, kLongKeys)));
  return seq < kLongKeys ? key : Key::of(key.view(), static_cast<uint32_t>(seq));
}

Result<> append_vlog(ApplyContext& ctx, const pb::VecOp& op) {
  TRY(ctx.txn.put(ctx.store[Cf::kVLog], next_vlog_key(ctx), wire::encode(op)));
  ++ctx.vector_ops;
  return {};
}

}  // namespace

Result<> set_vector(ApplyContext& ctx, const pb::SetVector& effect) {
  const Uuid16 element = TRY(checked_uuid(effect.uuid));
  TRY(authorize_element(ctx, element));
  Bytes components;
  components.reserve(effect.values.size() * sizeof(float));
  for (const float component : effect.values) {
    append_le(components, std::bit_cast<uint32_t>(component));
  }
  const auto kind = static_cast<uint8_t>(effect.vkind);
  TRY(ctx.txn.put(ctx.store[Cf::kVVec], keys::vec_key(ctx.shard, kind, element), components));
  return append_vlog(ctx, {.vkind = kind, .uuid = effect.uuid});
}

Result<> delete_vector(ApplyContext& ctx, const pb::DeleteVector& effect) {
  const Uuid16 element = TRY(checked_uuid(effect.uuid));
  TRY(authorize_element(ctx, element));
  return delete_one_vector(ctx, element, static_cast<uint8_t>(effect.vkind));
}

Result<> delete_one_vector(ApplyContext& ctx, const Uuid16& element, uint8_t vector_kind) {
  rivize::ColumnFamily& vectors = ctx.store[Cf::kVVec];
  const Key key = keys::vec_key(ctx.shard, vector_kind, element);
  if (!TRY(ctx.txn.find(vectors, key))) return {};
  TRY(ctx.txn.remove(vectors, key));
  return append_vlog(ctx, {.vkind = vector_kind, .uuid = element.to_bytes(), .deleted = true});
}

Result<> delete_all_vectors(ApplyContext& ctx, const Uuid16& element) {
  for (uint8_t kind = 0; kind < kVectorKinds; ++kind) {
    TRY(delete_one_vector(ctx, element, kind));
  }
  return {};
}

}  // namespace kelbrant::graph
