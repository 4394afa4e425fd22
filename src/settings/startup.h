// What a node has been told at its start, by variables or by the configuration file, which sets
// those. Each reader names the setting (catalog.h), so that its type and default are written once.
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
// not take. Only those of Kelbrant are checked: others belong to whoever runs the container.
Result<void, InvalidValue> check_variables();

// What the variable says, if it does not leave the default. It may be no proper value.
std::optional<std::string> variable_text(const SettingDef& row);

// The same, but nothing if the setting does not take it.
std::optional<std::string> startup_override(const SettingDef& row);

std::string startup_text(Setting setting);
uint64_t startup_number(Setting setting);
bool startup_switch(Setting setting);

}  // namespace kelbrant::settings
