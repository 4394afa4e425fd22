#include "settings/startup.h"

#include <string_view>

#include <fmt/format.h>

#include "base/env.h"
#include "base/text/ascii.h"
#include "base/text/text.h"

namespace kelbrant::settings {

std::optional<std::string> variable_text(const SettingDef& row) {
  const std::string text = row.env_var ? env_text(row.env_var).value_or("") : "";
  const std::string_view value = trim_white_space(text);
  if (value.empty() || (row.min > 0 && parse_float(value) == 0)) return std::nullopt;
  if (row.value_type != SettingValueType::kBool) return std::string(value);
  const std::string word = to_lower(value);
  return word == "1" || word == "yes" ? "true" : word == "0" || word == "no" ? "false" : word;
}

Result<void, InvalidValue> check_variables() {
  for (const SettingDef& row : all_settings()) {
    const auto text = variable_text(row);
    if (!text || !std::string_view(row.env_var).starts_with("KELBRANT_")) continue;
    if (const auto value = normalised_value(row, *text); !value) {
      return fail(InvalidValue(fmt::format("{}: {}", row.env_var, value.error().message())));
    }
  }
  return {};
}

std::optional<std::string> startup_override(const SettingDef& row) {
  const auto text = variable_text(row);
  if (!text) return std::nullopt;
  auto value = normalised_value(row, *text);
  return value ? std::optional(std::move(*value)) : std::nullopt;
}

std::string startup_text(Setting setting) {
  return startup_override(*setting).value_or(std::string(setting->default_value));
}

uint64_t startup_number(Setting setting) { return parse_decimal(startup_text(setting)).value(); }

bool startup_switch(Setting setting) { return startup_text(setting) == "true"; }

}  // namespace kelbrant::settings
