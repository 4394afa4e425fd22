#include "cli/options.h"

#include <algorithm>

#include <fmt/core.h>

#include "cli/commands.h"

namespace kelbrant::cli {

Result<Options, std::string> Options::parse(std::string_view command, Words words) {
  const std::span<const OptionSpec> known = find_command(command)->options;
  Options options;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string_view name = words[i];
    if (name == "-h" || name == "--help") {
      options.given_["--help"];
      break;
    }
    const auto option = std::ranges::find(known, name, &OptionSpec::name);
    if (option == known.end()) return fail(fmt::format("unknown argument '{}'", name));
    std::vector<std::string>& values = options.given_[name];
    if (!option->takes_value()) continue;
    if (++i == words.size()) return fail(fmt::format("{} requires a value", name));
    values.emplace_back(words[i]);
  }
  return options;
}

std::optional<std::string> Options::get(std::string_view option) const {
  const std::vector<std::string> values = all(option);
  return values.empty() ? std::nullopt : std::optional(values.back());
}

std::vector<std::string> Options::all(std::string_view option) const {
  const auto found = given_.find(option);
  return found == given_.end() ? std::vector<std::string>() : found->second;
}

}  // namespace kelbrant::cli
