#include "cli/help.h"

#include <algorithm>

#include <fmt/core.h>

#include "cli/commands.h"

namespace kelbrant::cli {

std::string top_level_help() {
  size_t width = 0;
  for (const CommandSpec& command : kCommands) width = std::max(width, command.name.size());

  std::string page =
      "kelbrant — a distributed, temporal knowledge-graph memory database for AI agents\n\n"
      "usage: kelbrant <command> [options]\n\n"
      "commands:\n";
  for (const CommandSpec& command : kCommands) {
    page += fmt::format("  {:<{}}  {}\n", command.name, width, command.summary);
  }
  return page +
         "\nRun `kelbrant help <command>` for the usage of a command.\n"
         "`kelbrant --version` prints the version.\n";
}

std::optional<std::string> command_help(std::string_view name) {
  const auto command = std::ranges::find(kCommands, name, &CommandSpec::name);
  if (command == std::end(kCommands)) return std::nullopt;
  return fmt::format("kelbrant {} — {}\n\nusage: kelbrant {}\n", name, command->summary,
                     command->usage);
}

}  // namespace kelbrant::cli
