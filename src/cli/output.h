// How a command ends: what it has printed, and the status of the process.

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kelbrant::cli {

enum ExitStatus { kSuccess = 0, kFailure = 1, kUsageError = 2 };

// Writes the text to standard output as it is. Output that cannot be written is a failure.
ExitStatus print(std::string_view text);

// Replaces the content of the file, durably and in one step where it is a plain file of this user.
// Returns the reason if that fails.
std::optional<std::string> write_file(const std::string& path, std::string_view text);

// Says on standard error what was wrong with the arguments, and below it how the command is used.
ExitStatus refuse(std::string_view problem, std::string_view command);

// Prints the help page of a command that exists.
ExitStatus print_help(std::string_view command);

}  // namespace kelbrant::cli
