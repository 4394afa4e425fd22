#include "cli/config/command.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include <fmt/ranges.h>

#include "base/build_info/build_info.h"
#include "base/log.h"
#include "base/result.h"
#include "base/text/text.h"
#include "cli/options.h"
#include "settings/startup.h"

namespace kelbrant::cli {
namespace {

using settings::SettingDef;

constexpr size_t kCommentWidth = 75;

// How a value is written.
std::string kind_of(const SettingDef& setting) {
  using enum settings::SettingValueType;
  switch (setting.value_type) {
    case kDurationMs:
      return "duration, whole milliseconds (unsigned integer)";
    case kDurationUs:
      return "duration, whole microseconds (unsigned integer)";
    case kDurationSecs:
      return "duration, whole seconds (unsigned integer)";
    case kBytes:
      return "bytes (unsigned integer)";
    case kCount:
      if (setting.min) return fmt::format("unsigned integer >= {}", *setting.min);
      return "unsigned integer";
    case kRatio:
      return "number";
    case kBool:
      if (setting.env_var && setting.yes.empty()) {
        return "flag — set the env var (any value) to enable, leave it unset to disable";
      }
      return "boolean (1 | true | 0 | false)";
    case kEnum:
      return fmt::format("enum (one of: {})", fmt::join(setting.variants, " | "));
    case kString:
      return "string";
    case kAddr:
      return "socket address (host:port), with an IP address as the host";
  }
  fatal("a setting has a type");
}

// What the variable says, be it right or wrong.
std::optional<std::string> given_value(const SettingDef& setting) {
  const std::string text = settings::variable_text(setting);
  return text.empty() ? std::nullopt : std::optional(settings::shown_value(setting, text));
}

// Numbers, addresses without a port and truth values stand bare; everything else in quotes.
std::string yaml_scalar(std::string_view value) {
  const bool is_number = !value.empty() && value.find_first_not_of("0123456789.") == value.npos;
  if (is_number || value == "true" || value == "false") return std::string(value);
  std::string quoted = "\"";
  for (const char c : value) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

std::string comment(std::string_view text, std::string_view indent) {
  std::string out;
  std::string line;
  for (const std::string_view word : split_words(text)) {
    if (!line.empty() && line.size() + 1 + word.size() >= kCommentWidth) {
      out += fmt::format("{}# {}\n", indent, std::exchange(line, ""));
    }
    if (!line.empty()) line += ' ';
    line += word;
  }
  return out + fmt::format("{}# {}\n", indent, line);
}

std::string reference_entry(const SettingDef& setting, std::string_view name,
                            std::string_view indent) {
  std::string out = '\n' + comment(setting.description, indent);
  out += fmt::format("{}# type: {}\n", indent, kind_of(setting));
  if (setting.env_var) out += fmt::format("{}# env: {}\n", indent, setting.env_var);
  if (!setting.serve_flag.empty()) {
    out += fmt::format("{}# flag: kelbrant serve {}\n", indent, setting.serve_flag);
  }
  out += fmt::format("{}# mutability: {}\n", indent, mutability(setting));
  const std::optional<std::string> given = given_value(setting);
  const std::string_view value = given && !setting.secret ? *given : setting.default_value;
  return out + fmt::format("{}{}: {}  # from: {}\n", indent, name, yaml_scalar(value),
                           !given           ? "default"
                           : setting.secret ? "env, which keeps this secret"
                                            : "env");
}

ExitStatus export_reference(const std::optional<std::string>& path) {
  if (!path) return print(config_reference());

  if (const auto failure = write_file(*path, config_reference())) {
    log_line("kelbrant config export: cannot write {}: {}", *path, *failure);
    return kFailure;
  }
  log_line("configuration reference written to {}", *path);
  return kSuccess;
}

}  // namespace

ExitStatus run_config(Words words) {
  if (words.empty()) {
    std::fputs((*command_help("config") + "\n").c_str(), stderr);
    return kUsageError;
  }
  const std::string_view command = words.front();
  if (command == "-h" || command == "--help" || command == "help") return print_help("config");
  if (command != "export" && command != "show") {
    return refuse(fmt::format("kelbrant config: unknown command '{}'", command), "config");
  }
  const std::string name = fmt::format("config {}", command);
  const auto options = Options::parse(name, words.subspan(1));
  if (!options) return refuse(fmt::format("kelbrant {}: {}", name, options.error()), name);
  if (options->has("--help")) return print_help(name);
  return command == "show" ? print(config_table()) : export_reference(options->get("--out"));
}

std::string_view mutability(const SettingDef& setting) {
  return settings::is_live(setting) ? "runtime (cluster: Raft)" : "startup only";
}

std::string config_table() {
  std::vector<std::pair<const SettingDef*, std::string>> given;
  size_t key_width = std::string_view("SETTING").size();
  size_t value_width = std::string_view("VALUE").size();
  for (const SettingDef* setting : settings::startup_settings()) {
    std::optional<std::string> value = given_value(*setting);
    if (!value) continue;
    if (setting->secret) value = settings::kHiddenValue;
    key_width = std::max(key_width, setting->key.size());
    value_width = std::max(value_width, value->size());
    given.emplace_back(setting, std::move(*value));
  }
  if (given.empty()) {
    return "all settings at default values (no KELBRANT_* overrides in this environment)\n";
  }
  const auto line = [&](auto key, auto value, auto source, auto mutability) {
    return fmt::format("{}  {}  {}  {}\n", pad(key, key_width), pad(value, value_width),
                       pad(source, 6), mutability);
  };
  std::string table = line("SETTING", "VALUE", "SOURCE", "MUTABILITY");
  for (const auto& [setting, value] : given) {
    table += line(setting->key, value, "env", mutability(*setting));
  }
  return table;
}

std::string config_reference() {
  std::string out = fmt::format(
      "# kelbrant configuration reference — kelbrant {}\n"
      "#\n"
      "# A node is configured by KELBRANT_*\n"
      "# environment variables and `kelbrant serve` flags, over the built-in\n"
      "# defaults below. Runtime precedence: serve flag > KELBRANT_* env > default.\n"
      "#\n"
      "# This document lists every operational setting with its type, default, and\n"
      "# the layer its value resolved from in THIS process — `# from: default`, or\n"
      "# `# from: env` when a KELBRANT_* var is set now.\n"
      "#\n"
      "# A couple of settings are additionally changeable live on a running cluster\n"
      "# through the admin settings API (mutability: runtime (cluster: Raft)); the\n"
      "# value shown here is only the boot default this process would start from.\n",
      build_info::version());

  // The catalog keeps the settings of a section together, so each is opened once.
  std::string_view open;
  for (const SettingDef* setting : settings::startup_settings()) {
    const std::string_view key = setting->key;
    std::string indent;
    size_t begin = 0;
    for (size_t dot; (dot = key.find('.', begin)) != key.npos; begin = dot + 1) {
      const std::string_view section = key.substr(0, dot + 1);
      if (!open.starts_with(section)) {
        out += fmt::format("\n{}{}:\n", indent, key.substr(begin, dot - begin));
      }
      indent += "  ";
    }
    open = key.substr(0, begin);
    out += reference_entry(*setting, key.substr(begin), indent);
  }
  return out;
}

}  // namespace kelbrant::cli
