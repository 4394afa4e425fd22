// The definition of a setting, and the list of all settings: those given to a node at its start,
// those that can change while the cluster runs, and constants. catalog.h declares them.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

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

// Where a value can be changed.
enum class SettingScope : uint8_t {
  kClusterWide,
  kNodeLocalRuntime,  // of a change on a node without a cluster; no row has it
  kNodeLocalStartup,
  kCompileTime,
};

// In the order in which the catalog is shown.
enum class SettingCategory : uint8_t {
  kCluster,
  kServer,
  kRaft,
  kStorage,
  kIndex,
  kSearch,
  kAuthz,
  kDream,
  kEnrich,
  kAdaptive,
  kInference,
  kGraph,
};

struct SettingDef {
  std::string_view key;  // dotted; all parts but the last are nested sections
  SettingCategory category;
  SettingValueType value_type;
  SettingScope scope;
  std::string_view default_value = {};
  const char* env_var = nullptr;     // gives a node another value at its start
  std::string_view serve_flag = {};  // so does this flag of `serve`, which overrides the variable
  std::string_view description = {};
  bool editable = false;           // while the cluster runs
  bool secret = false;             // never shown
  std::optional<double> min = {};  // inclusive, like `max`; for numbers only
  std::optional<double> max = {};
  std::span<const std::string_view> variants = {};

  // Whether a node can be given a value at its start.
  bool is_startup() const { return env_var != nullptr || !serve_flag.empty(); }
};

// Shown in place of the value of a secret that is set.
inline constexpr std::string_view kHiddenValue = "(set)";

// The settings of a section are adjacent.
std::span<const SettingDef> all_settings();

// Null if no row has exactly this key.
const SettingDef* find_setting(std::string_view key);

// The names that clients see.
std::string_view token(SettingValueType type);        // "duration_ms"
std::string_view token(SettingScope scope);           // "cluster_wide"
std::string_view token(SettingCategory category);     // "Memory/Dream"
std::string_view unit(SettingValueType type);         // "ms", or empty
std::string rendered_constraints(const SettingDef&);  // "min=1,max=5", "leader|stale_ok", or empty

}  // namespace kelbrant::settings
