#include "graph/schema.h"

#include <algorithm>
#include <limits>
#include <unordered_set>
#include <utility>
#include <vector>

#include "graph/builtins/names.h"
#include "graph/rows.h"

namespace kelbrant::graph {
namespace {

constexpr uint32_t kLastBuiltinId = 5;

Key schema_key(uint32_t shard) { return keys::meta_key(shard, storage::MetaTag::kSchemaMap); }

// The older layout had one flat map, which held labels, the built-in ones among them.
void migrate_stored(pb::SchemaMap& map) {
  for (const auto& [name, id] : map.entries) {
    if (id > kLastBuiltinId) map.labels.try_emplace(name, id);
  }
}

}  // namespace

std::optional<uint32_t> SchemaRegistry::Names::id(std::string_view name) const {
  const auto found = std::ranges::find(builtin, name, &BuiltinName::name);
  if (found != builtin.end()) return found->id;
  for (const Assignments* custom : {stored.get(), &added}) {
    if (const uint32_t* custom_id = custom->get(name)) return *custom_id;
  }
  return std::nullopt;
}

std::optional<std::string_view> SchemaRegistry::Names::name(uint32_t id) const {
  const auto found = std::ranges::find(builtin, id, &BuiltinName::id);
  if (found != builtin.end()) return found->name;
  for (const Assignments* custom : {stored.get(), &added}) {
    const auto named = std::ranges::find(*custom, id, &Assignments::value_type::second);
    if (named != custom->end()) return named->first;
  }
  return std::nullopt;
}

bool SchemaRegistry::Names::add(const Assignments& pairs) {
  std::unordered_set<uint32_t> taken;
  for (const BuiltinName& pair : builtin) taken.insert(pair.id);
  for (const auto& [name, id] : *stored) taken.insert(id);
  for (const auto& [name, id] : added) taken.insert(id);
  for (const auto& [new_name, new_id] : pairs) {
    const std::optional<uint32_t> known_id = id(new_name);
    if (known_id == new_id) continue;
    if (known_id || !taken.insert(new_id).second) return false;
    added.emplace(new_name, new_id);
  }
  return true;
}

SchemaRegistry::Assignments SchemaRegistry::Names::custom() const {
  std::vector<Assignments::value_type> all(stored->begin(), stored->end());
  all.insert(all.end(), added.begin(), added.end());
  return Assignments(std::move(all));
}

Result<SchemaRegistry> SchemaRegistry::load(rivize::Txn& txn, const Store& store, uint32_t shard) {
  auto stored = TRY(get_record<pb::SchemaMap>(txn, store[Cf::kSMeta], schema_key(shard)));
  return stored ? from_schema_map(std::move(*stored)) : seeded();
}

SchemaRegistry SchemaRegistry::from_schema_map(pb::SchemaMap map) {
  migrate_stored(map);
  return {{kBuiltinLabels, std::make_shared<const Assignments>(std::move(map.labels))},
          {kBuiltinEtypes, std::make_shared<const Assignments>(std::move(map.etypes))}};
}

pb::SchemaMap SchemaRegistry::to_schema_map() const {
  return {.labels = labels_.custom(), .etypes = etypes_.custom()};
}

Result<> SchemaRegistry::persist_interned(rivize::Txn& txn, const Store& store, uint32_t shard,
                                          const Assignments& labels, const Assignments& etypes) {
  if (labels.empty() && etypes.empty()) return {};
  SchemaRegistry registry = TRY(load(txn, store, shard));
  if (!registry.labels_.add(labels) || !registry.etypes_.add(etypes)) {
    return fail(GraphError::invalid_batch("schema assignment conflicts with the stored map"));
  }
  return txn.put(store[Cf::kSMeta], schema_key(shard), wire::encode(registry.to_schema_map()));
}

uint32_t SchemaRegistry::next_custom_id() const {
  uint32_t largest = kLastBuiltinId;
  for (const Names* names : {&labels_, &etypes_}) {
    for (const Assignments* custom : {names->stored.get(), &names->added}) {
      for (const auto& [name, id] : *custom) largest = std::max(largest, id);
    }
  }
  // No overflow to 0, which would give out the built-in ids again.
  return largest == std::numeric_limits<uint32_t>::max() ? largest : largest + 1;
}

SchemaRegistry::Interned SchemaRegistry::intern(Names& names, std::string_view name) {
  if (const std::optional<uint32_t> id = names.id(name)) return {*id, false};
  const uint32_t id = next_custom_id();
  names.added.emplace(name, id);
  return {id, true};
}

Result<SchemaRegistry> SchemaCache::load(rivize::Txn& txn, const Store& store, uint32_t shard) {
  const ByteView row = TRY(txn.find(store[Cf::kSMeta], schema_key(shard))).value_or(ByteView());
  {
    ReadLock lock(mutex_);
    if (row == row_) return registry_;
  }
  SchemaRegistry registry = SchemaRegistry::from_schema_map(TRY(wire::decode<pb::SchemaMap>(row)));
  WriteLock lock(mutex_);
  row_ = row;
  registry_ = registry;
  return registry;
}

}  // namespace kelbrant::graph
