// The help pages, as plain text with a final newline.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kelbrant::cli {

std::string top_level_help();

// Nothing unless a command has exactly this name.
std::optional<std::string> command_help(std::string_view name);

}  // namespace kelbrant::cli
