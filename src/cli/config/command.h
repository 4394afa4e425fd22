// `kelbrant config`: what the environment sets, and a documented file of every setting.

#pragma once

#include <string>
#include <string_view>

#include "cli/help.h"
#include "cli/output.h"
#include "settings/registry.h"

namespace kelbrant::cli {

// With the words that follow "config".
ExitStatus run_config(Words words);

// How a setting can change, in the words that people are shown.
std::string_view mutability(const settings::SettingDef& setting);

// The settings whose variables are set, as a table.
std::string config_table();

// Every setting as YAML, which `serve --config` takes back.
std::string config_reference();

}  // namespace kelbrant::cli
