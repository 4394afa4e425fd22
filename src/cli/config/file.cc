#include "cli/config/file.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include <fmt/format.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/text/utf8.h"
#include "settings/startup.h"

namespace kelbrant::cli {
namespace {

constexpr uint64_t kMaxFileSize = 1 << 20;

struct Location {
  std::string path;
  bool named = false;  // by the user, who then expects it to be there
};

Location locate(const std::optional<std::string>& path) {
  if (path) return {*path, true};
  const auto variable = [](const char* name) { return env_text(name).value_or(""); };
  if (std::string named = variable("KELBRANT_CONFIG"); !named.empty()) {
    return {std::move(named), true};
  }
  std::filesystem::path base = variable("XDG_CONFIG_HOME");
  if (base.empty()) base = std::filesystem::path(variable("HOME")) / ".config";
  return {base / "kelbrant" / "config.yaml"};
}

// `text` begins behind the opening quote. A missing closing one means the end of the line.
std::string unquote(std::string_view text) {
  std::string value;
  for (size_t i = 0; i < text.size() && text[i] != '"'; ++i) {
    if (text[i] == '\\' && ++i == text.size()) break;
    value += text[i];
  }
  return value;
}

struct Variable {
  const char* name;
  std::string value;
};

// What applying the file would change in the present environment.
struct ConfigPlan {
  std::vector<Variable> to_apply;
  size_t already_set = 0;
  std::vector<std::string_view> serve_only;  // set by flags
  std::vector<std::string_view> unknown;
};

ConfigPlan plan(const std::vector<ConfigEntry>& entries) {
  ConfigPlan plan;
  const auto known = settings::startup_settings();
  for (const auto& [key, text] : entries) {
    const auto found = std::ranges::find(known, key, &settings::SettingDef::key);
    if (found == known.end()) {
      plan.unknown.push_back(key);
      continue;
    }
    const settings::SettingDef* const setting = *found;
    if (setting->env_var == nullptr) {
      plan.serve_only.push_back(key);
      continue;
    }
    std::string value = settings::shown_value(*setting, text);
    if (value.empty() || value == setting->default_value) continue;
    if (!env_text(setting->env_var).value_or("").empty()) {
      ++plan.already_set;
    } else {
      plan.to_apply.push_back({setting->env_var, std::move(value)});
    }
  }
  return plan;
}

}  // namespace

Result<ConfigFlag> extract_config_flag(Words words) {
  ConfigFlag found;
  for (size_t i = 0; i < words.size(); ++i) {
    if (words[i] != "--config") {
      found.rest.push_back(words[i]);
    } else if (++i == words.size()) {
      return fail(Error(Error::kInvalidArgument, "--config requires a value"));
    } else {
      found.path = words[i];
    }
  }
  return found;
}

Result<std::vector<ConfigEntry>> parse_config(std::string_view text) {
  struct Section {
    size_t indent;
    std::string_view name;
  };
  std::vector<Section> sections;  // the innermost last
  std::vector<ConfigEntry> entries;
  for (size_t number = 1; !text.empty(); ++number) {
    const std::string_view whole = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(whole.size() + 1, text.size()));
    const std::string_view line = trim_white_space(whole);
    if (line.empty() || line.starts_with('#')) continue;

    const size_t colon = line.find(':');
    if (colon == line.npos) {
      return fail(
          Error(Error::kInvalidArgument,
                fmt::format("line {}: expected `key: value`, got {}", number, quoted_text(line))));
    }
    const std::string_view key = trim_white_space(line.substr(0, colon));
    if (key.empty())
      return fail(Error(Error::kInvalidArgument, fmt::format("line {}: empty key", number)));

    const size_t indent = line.begin() - whole.begin();
    while (!sections.empty() && sections.back().indent >= indent) sections.pop_back();
    const std::string_view rest = trim_white_space(line.substr(colon + 1));
    if (rest.empty() || rest.starts_with('#')) {
      sections.push_back({indent, key});
      continue;
    }
    std::string full_key;
    for (const Section& section : sections) full_key.append(section.name).append(".");
    entries.push_back({full_key.append(key),
                       rest.starts_with('"')
                           ? unquote(rest.substr(1))
                           : std::string(trim_white_space(rest.substr(0, rest.find(" #"))))});
  }
  return entries;
}

Result<std::string> load_and_apply_config(const std::optional<std::string>& path) {
  const Location file = locate(path);
  FileSystem& files = FileSystem::real();
  if (!files.stat(file.path)) {
    if (!file.named) {
      return fmt::format("config: no config file found (searched: {}); using env + defaults",
                         file.path);
    }
    return fail(Error(Error::kInvalidArgument,
                      fmt::format("config file {} does not exist (named via --config or "
                                  "KELBRANT_CONFIG). Remove the flag to "
                                  "use env + defaults, or point it at a real file.",
                                  file.path)));
  }
  IoResult<Bytes> text = files.read_file(file.path, kMaxFileSize);
  if (text && !is_utf8(*text)) text = fail(IoError::other("it is not UTF-8 text"));
  if (!text) {
    return fail(Error(text.error()).within("cannot read config file " + file.path));
  }
  const auto entries = parse_config(*text);
  if (!entries) return fail(entries.error().within("config file " + file.path));

  const ConfigPlan planned = plan(*entries);
  for (const auto& [name, value] : planned.to_apply) {
    INVARIANT(setenv(name, value.c_str(), 1) == 0, "the environment takes a variable");
  }
  for (const std::string_view key : planned.unknown) {
    const settings::SettingDef* const live = settings::find_setting(key);
    log_line("config: warning: {} in {} is not a known setting — ignored{}", key, file.path,
             live && live->editable ? "; change it while the cluster runs" : "");
  }
  for (const std::string_view key : planned.serve_only) {
    log_line(
        "config: warning: {} in {} has no env var and cannot be set from a file (it is a serve "
        "flag) — ignored",
        key, file.path);
  }
  return fmt::format(
      "config: loaded {} ({} setting(s) applied{})", file.path, planned.to_apply.size(),
      planned.already_set > 0 ? fmt::format(", {} already set by env", planned.already_set) : "");
}

}  // namespace kelbrant::cli
