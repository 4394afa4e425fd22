#include "cli/help.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/text/text.h"
#include "base/text/utf8.h"
#include "cli/commands.h"

namespace kelbrant::cli {
namespace {

constexpr size_t kDescriptionWidth = 78;
constexpr size_t kOptionLineWidth = 74;
constexpr size_t kMinHelpWidth = 20;

size_t visible_width(std::string_view word) {
  size_t width = 0;
  bool escaped = false;
  while (!word.empty()) {
    const char32_t character = take_code_point(word);
    if (character == U'\x1b') escaped = true;
    if (!escaped) ++width;
    if (character == U'm') escaped = false;
  }
  return width;
}

std::string_view last_word(std::string_view name) { return name.substr(name.rfind(' ') + 1); }

// "commands:" with a line for each, named by its last word.
std::string command_list(const std::vector<const CommandSpec*>& commands) {
  size_t width = 0;
  for (const CommandSpec* command : commands) {
    width = std::max(width, length(last_word(command->name)));
  }
  std::string list = "commands:\n";
  for (const CommandSpec* command : commands) {
    list += fmt::format("  {}  {}\n", pad(last_word(command->name), width), command->summary);
  }
  return list;
}

// The commands one level below this one; the empty name has those of the top level.
std::vector<const CommandSpec*> subcommands(std::string_view parent) {
  const std::string prefix = parent.empty() ? "" : fmt::format("{} ", parent);
  std::vector<const CommandSpec*> found;
  for (const CommandSpec& command : all_commands()) {
    if (command.name.starts_with(prefix) && !command.name.substr(prefix.size()).contains(' ')) {
      found.push_back(&command);
    }
  }
  return found;
}

std::string option_list(std::span<const OptionSpec> options) {
  size_t flag_width = 0;
  for (const OptionSpec& option : options) flag_width = std::max(flag_width, length(option.flag));
  const size_t help_width =
      std::max(kOptionLineWidth - std::min(flag_width, kOptionLineWidth), kMinHelpWidth);

  std::string list = "options:\n";
  for (const OptionSpec& option : options) {
    std::string help(option.help);
    if (option.required) {
      help += " [required]";
    } else if (!option.default_value.empty()) {
      help += fmt::format(" (default: {})", option.default_value);
    }
    std::string_view flag = option.flag;
    for (const std::string& line : wrap(help, help_width)) {
      list += fmt::format("  {}  {}\n", pad(flag, flag_width), line);
      flag = {};
    }
  }
  return list;
}

}  // namespace

std::string top_level_help() {
  return fmt::format(
      "kelbrant — a distributed, temporal knowledge-graph memory database for AI agents\n\n"
      "usage: kelbrant <command> [options]\n\n"
      "{}\n"
      "Run `kelbrant <command> --help` for a command's options and examples, or `kelbrant manual`\n"
      "for the full reference. `kelbrant --version` prints the version.\n",
      command_list(subcommands("")));
}

std::optional<std::string> command_help(std::string_view name) {
  const CommandSpec* const command = find_command(name);
  if (command == nullptr) return std::nullopt;

  std::string page = fmt::format("kelbrant {} — {}\n\n", name, command->summary);
  if (!command->description.empty()) {
    for (const std::string& line : wrap(command->description, kDescriptionWidth)) {
      page += line + '\n';
    }
    page += '\n';
  }
  page += fmt::format("usage: kelbrant {}\n", command->usage);
  if (const auto below = subcommands(name); !below.empty()) page += '\n' + command_list(below);
  if (!command->options.empty()) page += '\n' + option_list(command->options);
  if (!command->examples.empty()) page += "\nexamples:\n";
  for (const ExampleSpec& example : command->examples) {
    if (!example.comment.empty()) page += fmt::format("  # {}\n", example.comment);
    page += fmt::format("  {}\n", normalize_whitespace(example.command));
  }
  return page;
}

bool wants_help(Words words) {
  if (!words.empty() && words.front() == "help") return true;
  return std::ranges::any_of(words, [](auto word) { return word == "-h" || word == "--help"; });
}

std::string normalize_whitespace(std::string_view text) {
  return fmt::format("{}", fmt::join(split_words(text), " "));
}

std::vector<std::string> wrap(std::string_view text, size_t width) {
  std::vector<std::string> lines(1);
  size_t used = 0;
  for (const std::string_view word : split_words(text)) {
    const size_t word_width = visible_width(word);
    if (lines.back().empty()) {
      used = word_width;
    } else if (used + 1 + word_width > width) {
      lines.emplace_back();
      used = word_width;
    } else {
      lines.back() += ' ';
      used += 1 + word_width;
    }
    lines.back() += word;
  }
  return lines;
}

std::string pad(std::string_view text, size_t width) {
  const size_t missing = width - std::min(width, length(text));
  return std::string(text) + std::string(missing, ' ');
}

size_t length(std::string_view text) {
  size_t characters = 0;
  for (; !text.empty(); take_code_point(text)) ++characters;
  return characters;
}

}  // namespace kelbrant::cli
