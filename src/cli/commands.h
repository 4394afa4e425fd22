// Every command of the program, described once. The help pages and the manual are rendered from
// this table, and arguments are read by it (options.h), so they cannot drift apart. Only those of
// `serve` are read by a table of their own (serve_args.cc).

#pragma once

#include <span>
#include <string_view>

namespace kelbrant::cli {

struct OptionSpec {
  std::string_view flag;           // with its value: "--out <dir>"
  std::string_view default_value;  // empty: none is shown
  std::string_view help;
  bool required = false;

  std::string_view name() const { return flag.substr(0, flag.find(' ')); }
  bool takes_value() const { return name() != flag; }
};

struct ExampleSpec {
  std::string_view comment;  // may be empty
  std::string_view command;
};

struct CommandSpec {
  std::string_view name;     // a subcommand's begins with its parent's: "config export"
  std::string_view summary;  // one line
  std::string_view usage;    // without the program's name
  std::string_view description = {};
  std::span<const OptionSpec> options = {};
  std::span<const ExampleSpec> examples = {};
};

// In the order in which they are listed.
std::span<const CommandSpec> all_commands();

// Null unless a command has exactly this name.
const CommandSpec* find_command(std::string_view name);

}  // namespace kelbrant::cli
