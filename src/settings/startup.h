// A node's startup settings: environment variables, some of them set by the configuration file.
// Each reader names the setting (catalog.h), so that its type and default are written once.
//
// The text of a variable counts as it stands. One that is unset or empty leaves the default, and so
// does one that its setting does not take: `wrong_variables` has those for the operator. The few
// settings that are `judged_by_reader` are given to their readers whatever the text.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "settings/catalog.h"
#include "settings/new_value.h"

namespace kelbrant::settings {

// As it stands; empty if there is no variable, or it is not set.
std::string variable_text(const SettingDef& row);

// What the variable has given the setting.
std::optional<std::string> startup_override(const SettingDef& row);

std::string startup_text(Text setting);
uint64_t startup_number(WholeNumber setting);
bool startup_switch(Switch setting);

// The variables that are ignored, each with the reason. Only KELBRANT_ variables are looked at:
// others may be meant for other programs.
std::vector<InvalidValue> wrong_variables();

// The text of the variable or of a line in the configuration file as it is shown: of a switch that
// any text turns on, it is "true" or "false".
std::string shown_value(const SettingDef& row, std::string_view text);

}  // namespace kelbrant::settings
