// Validates the new value of a setting.

#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"
#include "settings/registry.h"

namespace kelbrant::settings {

class InvalidValue {
 public:
  explicit InvalidValue(std::string message) : message_(std::move(message)) {}
  const std::string& message() const { return message_; }

 private:
  std::string message_;
};

// The text to store, which has a whole number in its plain form.
Result<std::string, InvalidValue> normalised_value(const SettingDef& row, std::string_view text);

}  // namespace kelbrant::settings
