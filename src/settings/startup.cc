#include "settings/startup.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/env.h"
#include "base/text/ascii.h"
#include "base/text/text.h"

namespace kelbrant::settings {
namespace {

bool turns_off(std::string_view text) {
  constexpr std::string_view kNo[] = {"", "0", "false", "no", "off"};
  return std::ranges::count(kNo, to_lower(text)) > 0;
}

Result<std::string, InvalidValue> startup_value(const SettingDef& row, std::string_view text) {
  if (row.value_type != SettingValueType::kBool) return normalised_value(row, text);
  if (turns_off(text)) return "false";
  if (row.yes.empty() || std::ranges::count(row.yes, text) > 0) return "true";
  return fail(InvalidValue(fmt::format("{} expects one of {}, got {}", row.key,
                                       fmt::join(row.yes, "|"), quoted_text(text))));
}

std::string override_or_default(const SettingDef& row) {
  return startup_override(row).value_or(std::string(row.default_value));
}

}  // namespace

std::string variable_text(const SettingDef& row) {
  return row.env_var ? env_text(row.env_var).value_or("") : "";
}

std::optional<std::string> startup_override(const SettingDef& row) {
  std::string text = variable_text(row);
  if (text.empty()) return std::nullopt;
  if (row.judged_by_reader) return text;
  auto value = startup_value(row, text);
  return value ? std::optional(std::move(*value)) : std::nullopt;
}

std::string startup_text(Text setting) { return override_or_default(*setting); }

uint64_t startup_number(WholeNumber setting) {
  return parse_decimal(override_or_default(*setting)).value();
}

bool startup_switch(Switch setting) { return override_or_default(*setting) == "true"; }

std::vector<InvalidValue> wrong_variables() {
  std::vector<InvalidValue> wrong;
  for (const SettingDef* row : startup_settings()) {
    const std::string text = variable_text(*row);
    if (text.empty() || row->judged_by_reader) continue;
    if (!std::string_view(row->env_var).starts_with("KELBRANT_")) continue;
    if (const auto value = startup_value(*row, text); !value) {
      wrong.emplace_back(fmt::format("{}: {}", row->env_var, value.error().message()));
    }
  }
  return wrong;
}

std::string shown_value(const SettingDef& row, std::string_view text) {
  const bool is_flag = row.value_type == SettingValueType::kBool && row.yes.empty();
  return is_flag ? (turns_off(text) ? "false" : "true") : std::string(text);
}

}  // namespace kelbrant::settings
