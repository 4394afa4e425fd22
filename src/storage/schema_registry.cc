#include "storage/schema_registry.h"

#include "graph/builtins/names.h"

namespace kelbrant::storage {

SchemaRegistry::SchemaRegistry() {
  for (const auto& [name, id] : graph::kBuiltinLabels) labels_.add(name, id);
  for (const auto& [name, id] : graph::kBuiltinEtypes) etypes_.add(name, id);
}

void SchemaRegistry::Names::add(std::string_view name, uint32_t id) {
  if (id >= kUnknown || ids.contains(name)) return;
  const auto [text, is_new] = texts.try_emplace(id, name);
  if (is_new) ids.emplace(text->second, static_cast<uint16_t>(id));
}

void SchemaRegistry::add(const pb::SchemaMap& names) {
  if (names.labels.empty() && names.etypes.empty()) return;
  const WriteLock lock(mutex_);
  for (const auto& [name, id] : names.labels) labels_.add(name, id);
  for (const auto& [name, id] : names.etypes) etypes_.add(name, id);
}

uint16_t SchemaRegistry::id_of(const Names& names, std::string_view name) const {
  const ReadLock lock(mutex_);
  const auto found = names.ids.find(name);
  return found == names.ids.end() ? kUnknown : found->second;
}

std::optional<std::string_view> SchemaRegistry::name_of(const Names& names, uint32_t id) const {
  const ReadLock lock(mutex_);
  const auto found = names.texts.find(id);
  if (found == names.texts.end()) return std::nullopt;
  return found->second;
}

}  // namespace kelbrant::storage
