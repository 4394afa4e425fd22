// The configuration file of `serve`: a "key: value" subset of YAML, as `config export` writes it.
// Its values go into the environment, where settings are read, but never replace a variable that is
// already set. So this must run before any thread starts.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "cli/help.h"

namespace kelbrant::cli {

struct ConfigFlag {
  std::optional<std::string> path;
  std::vector<std::string_view> rest;
};

// Takes `--config <path>` out of the arguments of `serve`; the last one counts.
Result<ConfigFlag> extract_config_flag(Words words);

struct ConfigEntry {
  std::string key;  // with its sections: "llm.max_inflight"
  std::string value;

  bool operator==(const ConfigEntry&) const = default;
};

// In the order of the text.
Result<std::vector<ConfigEntry>> parse_config(std::string_view text);

// Finds the file (the given path, KELBRANT_CONFIG, or the user's configuration directory), sets the
// variables and warns about what it cannot set. Returns a line that says what was done. After a
// failure no variable has changed.
Result<std::string> load_and_apply_config(const std::optional<std::string>& path);

}  // namespace kelbrant::cli
