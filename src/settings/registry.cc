#include "settings/registry.h"

#include <algorithm>
#include <array>
#include <utility>

#include <fmt/ranges.h>

#include "base/result.h"
#include "settings/catalog.h"

namespace kelbrant::settings {

using enum SettingValueType;

namespace {

bool shares_variable(const SettingDef& a, const SettingDef& b) {
  return a.env_var && b.env_var && std::string_view(a.env_var) == b.env_var;
}

}  // namespace

std::span<const SettingDef> all_settings() { return catalog::kSettings; }

const SettingDef* find_setting(std::string_view key) {
  const auto row = std::ranges::find(all_settings(), key, &SettingDef::key);
  return row == all_settings().end() ? nullptr : &*row;
}

std::vector<const SettingDef*> startup_settings() {
  std::vector<const SettingDef*> found;
  for (const SettingDef& row : all_settings()) {
    const auto is_known = [&](const SettingDef* earlier) { return shares_variable(*earlier, row); };
    if (row.is_startup() && std::ranges::none_of(found, is_known)) found.push_back(&row);
  }
  return found;
}

bool is_live(const SettingDef& row) {
  return std::ranges::any_of(all_settings(), [&](const SettingDef& other) {
    return other.editable && (&other == &row || shares_variable(other, row));
  });
}

std::string_view token(SettingValueType type) {
  constexpr std::string_view kTokens[] = {"duration_ms", "duration_us", "duration_secs", "count",
                                          "ratio",       "bool",        "enum",          "bytes",
                                          "string",      "addr"};
  return kTokens[std::to_underlying(type)];
}

std::string_view scope_of(const SettingDef& row) {
  if (!row.scope.empty()) return row.scope;
  if (row.editable) return "cluster_wide";
  return row.is_startup() ? "node_local_startup" : "compile_time";
}

SettingCategory category_of(const SettingDef& row) {
  struct Heading {
    std::string_view name;
    std::array<std::string_view, 5> sections;
  };
  constexpr Heading kHeadings[] = {{"Cluster", {"cluster", "resources"}},
                                   {"Server", {"server", "read", "llm", "debug_log", "split"}},
                                   {"Raft", {"raft"}},
                                   {"Storage", {"storage"}},
                                   {"Index", {"index"}},
                                   {"Search", {"search", "retrieval"}},
                                   {"Authz", {"authz", "memory"}},
                                   {"Memory/Dream", {"dream"}},
                                   {"Memory/Enrich", {"enrich"}},
                                   {"Memory/Adaptive", {"adaptive"}},
                                   {"Memory/Inference", {"infer", "embed", "prompts"}},
                                   {"Graph", {"graph"}}};
  const std::string_view section = row.key.substr(0, row.key.find('.'));
  const auto found = std::ranges::find_if(kHeadings, [&](const Heading& heading) {
    return std::ranges::count(heading.sections, section) > 0;
  });
  INVARIANT(found != std::end(kHeadings), "every section has a heading");
  return {static_cast<size_t>(found - kHeadings), found->name};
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
