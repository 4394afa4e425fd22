// What a node can be told at its start: every setting with its variable, flag and default. `config`
// shows it, the manual lists it, and the configuration file is read by it.
//
// What can be changed on a running cluster is another list, in "settings/registry.h".

#pragma once

#include <span>
#include <string_view>

namespace kelbrant::cli {

// How a value is written, in the words that people are shown.
inline constexpr std::string_view kStr = "string";
inline constexpr std::string_view kSocketAddr = "socket address (host:port)";
inline constexpr std::string_view kUInt = "unsigned integer";
inline constexpr std::string_view kPositive = "unsigned integer >= 1";
inline constexpr std::string_view kDurationSecs = "duration, whole seconds (unsigned integer)";
inline constexpr std::string_view kDurationMs = "duration, whole milliseconds (unsigned integer)";
inline constexpr std::string_view kBool = "boolean (1 | true | 0 | false)";
inline constexpr std::string_view kFlag =
    "flag — set the env var (any value) to enable, leave it unset to disable";

inline constexpr std::string_view kStartupOnly = "startup only";
inline constexpr std::string_view kRuntimeCluster = "runtime (cluster: Raft)";

struct Setting {
  std::string_view key;  // its parts but the last name nested sections
  std::string_view kind;
  std::string_view default_value;
  const char* env;              // may be null
  std::string_view serve_flag;  // may be empty
  std::string_view mutability;
  std::string_view help;

  // An on/off switch whose variable counts by being there, whatever its value.
  bool is_flag() const { return kind == kFlag; }
};

std::span<const Setting> catalog();

}  // namespace kelbrant::cli
