#include "graph/names.h"

#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "graph/rows.h"

namespace kelbrant::graph {
namespace {

using Ids = wire::Map<std::string, uint32_t>;
using Builtins = std::span<const BuiltinName>;

constexpr uint32_t kFirstCustomId = 6;

std::optional<uint32_t> id_of(const Ids& ids, Builtins builtins, std::string_view name) {
  const auto builtin = std::ranges::find(builtins, name, &BuiltinName::name);
  if (builtin != builtins.end()) return builtin->id;
  const uint32_t* const id = ids.get(name);
  return id ? std::optional(*id) : std::nullopt;
}

uint32_t next_custom_id(const pb::SchemaMap& names) {
  uint32_t next = kFirstCustomId;
  for (const Ids* ids : {&names.labels, &names.etypes}) {
    for (const auto& [name, id] : *ids) next = std::max(next, id + 1);
  }
  return next;
}

Interned intern(pb::SchemaMap& names, Ids& ids, Builtins builtins, std::string_view name) {
  if (const auto known = id_of(ids, builtins, name)) return {*known, false};
  const uint32_t id = next_custom_id(names);
  ids.emplace(name, id);
  return {id, true};
}

// There may be tens of thousands on both sides.
Result<> add(Ids& ids, Builtins builtins, const Ids& added) {
  constexpr uint32_t kEnd = storage::SchemaRegistry::kUnknown;
  std::vector<bool> is_taken(kEnd);
  for (const auto& [name, id] : ids) is_taken[std::min(id, kEnd - 1)] = true;
  std::vector<Ids::value_type> fresh;
  for (const auto& [name, id] : added) {
    const std::optional<uint32_t> known = id_of(ids, builtins, name);
    if (known == id) continue;
    if (known || id < kFirstCustomId || id >= kEnd || is_taken[id]) {
      return fail(invalid_batch("schema assignment conflicts with the stored map"));
    }
    is_taken[id] = true;
    fresh.emplace_back(name, id);
  }
  std::vector<Ids::value_type> all;
  all.reserve(ids.size() + fresh.size());
  std::ranges::merge(ids, fresh, std::back_inserter(all));
  ids = Ids(std::move(all));
  return {};
}

// The ids for those that have none, from `next` on.
Ids new_ids(const Ids& ids, Builtins builtins, std::span<const std::string_view> names,
            uint32_t& next) {
  std::vector<std::string_view> sorted(names.begin(), names.end());
  std::ranges::sort(sorted);
  sorted.erase(std::ranges::unique(sorted).begin(), sorted.end());
  Ids added;
  for (const std::string_view name : sorted) {
    if (!id_of(ids, builtins, name)) added.emplace(name, next++);
  }
  return added;
}

}  // namespace

Interned intern_label(pb::SchemaMap& names, std::string_view name) {
  return intern(names, names.labels, kBuiltinLabels, name);
}

Interned intern_etype(pb::SchemaMap& names, std::string_view name) {
  return intern(names, names.etypes, kBuiltinEtypes, name);
}

pb::SchemaMap new_names(const pb::SchemaMap& known, std::span<const std::string_view> labels,
                        std::span<const std::string_view> etypes) {
  uint32_t next = next_custom_id(known);
  return {.labels = new_ids(known.labels, kBuiltinLabels, labels, next),
          .etypes = new_ids(known.etypes, kBuiltinEtypes, etypes, next)};
}

Result<> add_names(pb::SchemaMap& names, const pb::SchemaMap& added) {
  TRY(add(names.labels, kBuiltinLabels, added.labels));
  return add(names.etypes, kBuiltinEtypes, added.etypes);
}

uint64_t room_of(const pb::SchemaMap& names) {
  uint64_t room = 0;
  for (const Ids* ids : {&names.labels, &names.etypes}) {
    for (const auto& [name, id] : *ids) room += room_of(name);
  }
  return room;
}

pb::SchemaMap migrate_stored(pb::SchemaMap stored) {
  for (const auto& [name, id] : stored.entries) {
    if (id >= kFirstCustomId) stored.labels.try_emplace(name, id);
  }
  stored.entries.clear();
  return stored;
}

Result<pb::SchemaMap> get_schema_map(const ShardView& at) {
  const Key key = keys::meta_key(at.shard, storage::MetaTag::kSchemaMap);
  return migrate_stored(
      TRY(get_record<pb::SchemaMap>(at.txn, at.store[Cf::kSMeta], key)).value_or(pb::SchemaMap()));
}

Result<> load_names(const Store& store, uint32_t shard) {
  rivize::Txn txn = store.begin();
  store.names().add(TRY(get_schema_map({txn, store, shard})));
  return {};
}

}  // namespace kelbrant::graph
