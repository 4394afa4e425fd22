// Every command of the program, described once. All help pages are rendered from this table, so
// they cannot drift apart.

#pragma once

#include <string_view>

namespace kelbrant::cli {

struct CommandSpec {
  std::string_view name;
  std::string_view summary;  // one line
  std::string_view usage;    // without the program's name
};

// In the order in which they are listed.
inline constexpr CommandSpec kCommands[] = {
    {"version", "Print version information", "version"},
    {"help", "Print this help, or the help of a given command", "help [<command>]"},
};

}  // namespace kelbrant::cli
