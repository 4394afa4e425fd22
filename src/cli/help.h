// The help pages, as plain text with a final newline, and the layout of text that they share with
// the manual.

#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace kelbrant::cli {

using Words = std::span<const std::string_view>;

std::string top_level_help();

// Nothing unless a command has exactly this name.
std::optional<std::string> command_help(std::string_view name);

// Whether the arguments of a command ask for its help instead: "help" in front, or "-h" or "--help"
// anywhere.
bool wants_help(Words words);

// The words with single spaces between them.
std::string normalize_whitespace(std::string_view text);

// Lines of at most `width` columns, of which terminal escape sequences take none; a longer word has
// a line of its own. Always at least one line.
std::vector<std::string> wrap(std::string_view text, size_t width);

// Filled up with spaces to this many characters, escape sequences included.
std::string pad(std::string_view text, size_t width);

// Characters, not bytes.
size_t length(std::string_view text);

}  // namespace kelbrant::cli
