#include "graph/own_names.h"

#include <algorithm>

namespace kelbrant::graph {
namespace {

Result<> check(const SchemaRegistry::Assignments& names, std::span<const std::string_view> own) {
  for (const auto& [name, id] : names) {
    if (id > kMaxCallerSchemaId && std::ranges::find(own, name) == own.end()) {
      return fail(GraphError::invalid_batch(kNoMoreNames));
    }
  }
  return {};
}

}  // namespace

Result<pb::EffectsBatch> own_names_batch(rivize::Txn& txn, const Store& store, uint32_t shard) {
  SchemaRegistry schema = TRY(SchemaRegistry::load(txn, store, shard));
  pb::EffectsBatch batch{.shard_id = shard};
  for (const std::string_view name : kOwnLabels) {
    const auto [id, is_new] = schema.intern_label(name);
    if (is_new) batch.interned.insert_or_assign(name, id);
  }
  for (const std::string_view name : kOwnEtypes) {
    const auto [id, is_new] = schema.intern_etype(name);
    if (is_new) batch.interned_etypes.insert_or_assign(name, id);
  }
  return batch;
}

Result<> check_new_names(rivize::Txn& txn, const Store& store, uint32_t shard,
                         const pb::EffectsBatch& batch) {
  TRY(check(batch.interned, kOwnLabels));
  TRY(check(batch.interned_etypes, kOwnEtypes));
  for (const pb::Effect& effect : batch.effects) {
    const pb::MirrorOut* const mirror = effect.op.mirror();
    if (!mirror || mirror->target_shard != shard || mirror->etype_name.empty()) continue;
    SchemaRegistry schema = TRY(SchemaRegistry::load(txn, store, shard));
    const auto [id, is_new] = schema.intern_etype(mirror->etype_name);
    if (is_new) TRY(check({{mirror->etype_name, id}}, kOwnEtypes));
  }
  return {};
}

}  // namespace kelbrant::graph
