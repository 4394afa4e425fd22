#include "settings/new_value.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

#include "base/env.h"
#include "base/text/text.h"

namespace kelbrant::settings {
namespace {

template <typename... Args>
std::unexpected<InvalidValue> invalid(fmt::format_string<Args...> format, Args&&... args) {
  return fail(InvalidValue(fmt::format(format, std::forward<Args>(args)...)));
}

Result<void, InvalidValue> check_bounds(const SettingDef& row, double number,
                                        std::string_view text) {
  if (row.value_type == SettingValueType::kRatio && number == row.min)
    return invalid("{} must be > {}, got {}", row.key, *row.min, text);
  if (row.min && number < *row.min)
    return invalid("{} must be >= {}, got {}", row.key, *row.min, text);
  if (row.max && number > *row.max)
    return invalid("{} must be <= {}, got {}", row.key, *row.max, text);
  return {};
}

Result<std::string, InvalidValue> whole_number(const SettingDef& row, std::string_view text) {
  const auto number = parse_decimal(text);
  if (!number) {
    return invalid("{} expects a non-negative integer, got {}", row.key, quoted_text(text));
  }
  if (row.takes_less && *number < *row.min) return fmt::format("{}", *row.min);
  std::string plain = std::to_string(*number);
  TRY(check_bounds(row, static_cast<double>(*number), plain));
  return plain;
}

}  // namespace

Result<std::string, InvalidValue> normalised_value(const SettingDef& row, std::string_view text) {
  switch (row.value_type) {
    using enum SettingValueType;
    case kDurationMs:
    case kDurationUs:
    case kDurationSecs:
    case kCount:
    case kBytes:
      return whole_number(row, text);
    case kRatio: {
      const auto number = parse_float(text);
      if (!number) return invalid("{} expects a number, got {}", row.key, quoted_text(text));
      if (!std::isfinite(*number)) return invalid("{} must be finite", row.key);
      TRY(check_bounds(row, *number, text));
      break;
    }
    case kBool:
      if (text != "true" && text != "false") {
        return invalid("{} expects true|false, got {}", row.key, quoted_text(text));
      }
      break;
    case kEnum:
      if (std::ranges::find(row.variants, text) == row.variants.end()) {
        return invalid("{} expects one of {}, got {}", row.key, rendered_constraints(row),
                       quoted_text(text));
      }
      break;
    case kString:
    case kAddr:
      break;
  }
  return std::string(text);
}

}  // namespace kelbrant::settings
