// What a setting is. catalog.h lists all that there are: what a node is given at its start, what
// can change while the cluster runs, and what is built in.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kelbrant::settings {

// How a value is written as text, and checked.
enum class SettingValueType : uint8_t {
  kDurationMs,  // this one, the next two, kCount and kBytes: an unsigned decimal integer
  kDurationUs,
  kDurationSecs,
  kCount,
  kRatio,  // a decimal floating-point number
  kBool,   // "true" or "false"
  kEnum,   // one of the row's variants
  kBytes,
  kString,
  kAddr,
};

// How a value can be given, and which ones. Without any of the first three it is built in.
struct Given {
  const char* env_var = nullptr;     // gives a node another value at its start
  std::string_view serve_flag = {};  // so does this flag of `serve`, which overrides the variable
  bool editable = false;             // while the cluster runs
  bool secret = false;               // never shown
  // Whoever reads the variable says what is wrong with its text, and may end the start over it.
  bool judged_by_reader = false;
  // For numbers only, and inclusive, but for the `min` of a ratio.
  std::optional<double> min = {};
  std::optional<double> max = {};
  bool takes_less = false;  // and counts it as `min`
  std::span<const std::string_view> variants = {};
  // What turns a switch on. Without any, all does but "0", "false", "no" and "off".
  std::span<const std::string_view> yes = {};
  std::string_view scope = {};  // as `scope_of`, if it does not follow from the above
};

struct SettingDef : Given {
  consteval SettingDef(std::string_view key, std::string_view default_value, const Given& options,
                       std::string_view description)
      : Given(options),
        key(key),
        default_value(default_value),
        description(description),
        value_type(type_of(key, default_value, options)) {}

  consteval SettingDef(std::string_view key, std::string_view default_value,
                       std::string_view description)
      : SettingDef(key, default_value, {}, description) {}

  // Whether a node can be given a value at its start.
  constexpr bool is_startup() const { return env_var != nullptr || !serve_flag.empty(); }

  std::string_view key;  // dotted; all parts but the last are nested sections
  std::string_view default_value;
  std::string_view description;
  SettingValueType value_type;

 private:
  // The key's ending tells it, or else the default.
  static consteval SettingValueType type_of(std::string_view key, std::string_view value,
                                            const Given& options) {
    using enum SettingValueType;
    constexpr std::pair<std::string_view, SettingValueType> kEndings[] = {
        {"_ms", kDurationMs}, {"_us", kDurationUs}, {"_secs", kDurationSecs}, {"_s", kDurationSecs},
        {"_bytes", kBytes},   {"_millis", kCount},  {"_alpha", kRatio},       {"listen", kAddr}};
    if (!options.variants.empty()) return kEnum;
    for (const auto& [ending, type] : kEndings) {
      if (key.ends_with(ending)) return type;
    }
    if (value == "true" || value == "false") return kBool;
    if (value.empty() || value.find_first_not_of("0123456789.") != value.npos) return kString;
    return value.contains('.') ? kRatio : kCount;
  }
};

// Shown in place of the value of a secret that is set.
inline constexpr std::string_view kHiddenValue = "(set)";

// The settings of a section are adjacent.
std::span<const SettingDef> all_settings();

// Null if no row has exactly this key.
const SettingDef* find_setting(std::string_view key);

// What a node can be told at its start: by flags, variables and the configuration file. A variable
// appears once, with what the node starts with, and not with what that may be changed to later.
std::vector<const SettingDef*> startup_settings();

// Whether the running cluster can be given another value, be it under another key.
bool is_live(const SettingDef& row);

// The heading under which clients see a setting, and its place among the headings.
struct SettingCategory {
  size_t place;
  std::string_view name;  // "Memory/Dream"
};
SettingCategory category_of(const SettingDef& row);

// The names that clients see.
std::string_view token(SettingValueType type);        // "duration_ms"
std::string_view scope_of(const SettingDef& row);     // where it can be changed: "cluster_wide"
std::string_view unit(SettingValueType type);         // "ms", or empty
std::string rendered_constraints(const SettingDef&);  // "min=1,max=5", "leader|stale_ok", or empty

}  // namespace kelbrant::settings
