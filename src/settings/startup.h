// A node's startup settings: environment variables, some of them set by the configuration file.
// Each reader names the setting (catalog.h), so that its type and default are written once.
//
// A variable that is unset or blank leaves the default; so does 0 where the least value is greater.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"
#include "settings/catalog.h"
#include "settings/new_value.h"

namespace kelbrant::settings {

// For `serve`, before anything reads them: the error names a variable whose value its setting does
// not take. Only KELBRANT_ variables are checked: others may be meant for other programs.
Result<void, InvalidValue> check_variables();

// The text of the variable, or empty if it leaves the default. It may be invalid.
std::optional<std::string> variable_text(const SettingDef& row);

// The same, but empty if the value is invalid.
std::optional<std::string> startup_override(const SettingDef& row);

std::string startup_text(Setting setting);
uint64_t startup_number(Setting setting);
bool startup_switch(Setting setting);

}  // namespace kelbrant::settings
