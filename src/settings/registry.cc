#include "settings/registry.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "settings/catalog.h"

namespace kelbrant::settings {

using enum SettingValueType;

std::span<const SettingDef> all_settings() { return catalog::kSettings; }

const SettingDef* find_setting(std::string_view key) {
  const auto row = std::ranges::find(all_settings(), key, &SettingDef::key);
  return row == all_settings().end() ? nullptr : &*row;
}

std::string_view token(SettingValueType type) {
  constexpr std::string_view kTokens[] = {"duration_ms", "duration_us", "duration_secs", "count",
                                          "ratio",       "bool",        "enum",          "bytes",
                                          "string",      "addr"};
  return kTokens[std::to_underlying(type)];
}

std::string_view token(SettingScope scope) {
  constexpr std::string_view kTokens[] = {"cluster_wide", "node_local_runtime",
                                          "node_local_startup", "compile_time"};
  return kTokens[std::to_underlying(scope)];
}

std::string_view token(SettingCategory category) {
  constexpr std::string_view kTokens[] = {
      "Cluster",          "Server", "Raft",         "Storage",       "Index",
      "Search",           "Authz",  "Memory/Dream", "Memory/Enrich", "Memory/Adaptive",
      "Memory/Inference", "Graph"};
  return kTokens[std::to_underlying(category)];
}

std::string_view unit(SettingValueType type) {
  if (type == kDurationMs) return "ms";
  if (type == kDurationUs) return "us";
  if (type == kDurationSecs) return "s";
  if (type == kBytes) return "bytes";
  return "";
}

std::string rendered_constraints(const SettingDef& row) {
  if (row.value_type == kEnum) return fmt::format("{}", fmt::join(row.variants, "|"));
  if (row.min && row.max) return fmt::format("min={},max={}", *row.min, *row.max);
  if (row.min) return fmt::format("min={}", *row.min);
  if (row.max) return fmt::format("max={}", *row.max);
  return "";
}

}  // namespace kelbrant::settings
