#include "graph/apply/new_names.h"

#include <algorithm>

#include "graph/names.h"
#include "wire/codec.h"

namespace kelbrant::graph {

Result<> put_names(ApplyContext& ctx, const pb::SchemaMap& names) {
  if (names.labels.empty() && names.etypes.empty()) return {};
  pb::SchemaMap stored = TRY(get_schema_map(ctx));
  TRY(add_names(stored, names));
  TRY(add_names(ctx.new_names, names));
  return ctx.txn.put(ctx.store[Cf::kSMeta], keys::meta_key(ctx.shard, storage::MetaTag::kSchemaMap),
                     wire::encode(stored));
}

Result<uint32_t> intern_landed_etype(ApplyContext& ctx, std::string_view name) {
  const uint32_t known = etype_id(ctx, name);
  if (known != storage::SchemaRegistry::kUnknown) return known;
  pb::SchemaMap stored = TRY(get_schema_map(ctx));
  const uint32_t id = intern_etype(stored, name).id;
  // The others are left for the shard's own groups: no other shard can use them up.
  if (id > kMaxLandedId) return fail(invalid_batch("no id is left for a mirrored edge type"));
  TRY(put_names(ctx, {.etypes = {{std::string(name), id}}}));
  return id;
}

uint32_t etype_id(const ApplyContext& ctx, std::string_view name) {
  const uint32_t* const added = ctx.new_names.etypes.get(name);
  return added ? *added : ctx.names().etype_id(name);
}

std::string_view etype_name(const ApplyContext& ctx, uint32_t id) {
  const auto& added = ctx.new_names.etypes;
  const auto found = std::ranges::find(added, id, [](const auto& pair) { return pair.second; });
  return found == added.end() ? ctx.names().etype_name(id).value_or("") : found->first;
}

}  // namespace kelbrant::graph
