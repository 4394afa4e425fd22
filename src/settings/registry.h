// The catalog of a node's settings: environment variables, start-up flags, constants that people
// ask for, and the tunables that can be changed while the cluster runs. Only the editable rows are
// read through the `Resolver`; the others document a value that its owner fixes by itself.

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
  kNodeLocalRuntime,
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
  std::string_view key;
  SettingCategory category;
  SettingValueType value_type;
  SettingScope scope;
  std::string_view default_value;
  const char* env_var;  // overrides the default; may be null
  std::string_view description;
  bool editable = false;        // while the cluster runs
  std::optional<uint64_t> min;  // inclusive, like `max`; for integers only
  std::optional<uint64_t> max;
  std::span<const std::string_view> variants;
};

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
