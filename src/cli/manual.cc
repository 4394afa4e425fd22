#include "cli/manual.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <ranges>

#include <fmt/ranges.h>
#include <unistd.h>

#include "base/env.h"
#include "base/text/text.h"
#include "cli/commands.h"
#include "cli/config/command.h"
#include "cli/help.h"
#include "settings/registry.h"

namespace kelbrant::cli {
namespace {

using enum Block::Kind;

constexpr size_t kMinWidth = 60;
constexpr size_t kMaxWidth = 160;
constexpr size_t kDefaultWidth = 100;
constexpr size_t kParagraphWidth = 96;

// The room that the last column needs for a table to be laid out in columns, and its least width.
constexpr size_t kRoomForLastColumn = 30;
constexpr size_t kMinLastColumn = 16;

std::string or_dash(std::string_view text) { return std::string(text.empty() ? "—" : text); }

std::string repeated(std::string_view text, size_t count) {
  std::string out;
  while (count-- > 0) out += text;
  return out;
}

void describe(const CommandSpec& command, std::vector<Block>& blocks) {
  blocks.push_back({kH3, fmt::format("kelbrant {}", command.name)});
  if (!command.description.empty()) {
    blocks.push_back({kPara, normalize_whitespace(command.description)});
  }
  blocks.push_back({kPara, fmt::format("**Usage:** `kelbrant {}`", command.usage)});
  if (!command.options.empty()) {
    Block table{.kind = kTable, .header = {"Option", "Default", "Description"}};
    for (const OptionSpec& option : command.options) {
      table.rows.push_back({std::string(option.flag),
                            option.required ? "required" : or_dash(option.default_value),
                            normalize_whitespace(option.help)});
    }
    blocks.push_back(std::move(table));
  }
  for (const ExampleSpec& example : command.examples) {
    const std::string line = normalize_whitespace(example.command);
    blocks.push_back(
        {kCode, example.comment.empty() ? line : fmt::format("# {}\n{}", example.comment, line)});
  }
}

struct Styles {
  std::string_view bold, underline, dim, cyan, green, reset;
};

constexpr Styles kColours{"\x1b[1m", "\x1b[4m", "\x1b[2m", "\x1b[36m", "\x1b[32m", "\x1b[0m"};

class Terminal {
 public:
  Terminal(size_t width, bool colour) : width_(width), style_(colour ? kColours : Styles{}) {}

  std::string render(const Block& block) const {
    const auto& text = block.text;
    switch (block.kind) {
      case kH1:
        return fmt::format("\n{}{}{}{}\n\n", style_.bold, style_.underline, text, style_.reset);
      case kH2:
        return fmt::format("\n{}{}══ {} ══{}\n\n", style_.bold, style_.cyan, text, style_.reset);
      case kH3:
        return fmt::format("{}{}{}{}\n", style_.bold, style_.green, text, style_.reset);
      case kPara: {
        const auto lines = wrap(with_styles(text), std::min(width_, kParagraphWidth));
        return fmt::format("{}\n\n", fmt::join(lines, "\n"));
      }
      case kCode:
        return code(text);
      case kTable:
        return table(block);
    }
    return {};
  }

 private:
  // Unpaired marks stay as they are.
  std::string with_styles(std::string_view text) const {
    std::string out;
    while (!text.empty()) {
      const std::string_view mark = text.starts_with("**")  ? "**"
                                    : text.starts_with('`') ? "`"
                                                            : "";
      const size_t end = mark.empty() ? text.npos : text.find(mark, mark.size());
      if (end == text.npos) {
        const size_t plain = std::max<size_t>(mark.size(), 1);
        out += text.substr(0, plain);
        text.remove_prefix(plain);
        continue;
      }
      out += fmt::format("{}{}{}", mark == "`" ? style_.dim : style_.bold,
                         text.substr(mark.size(), end - mark.size()), style_.reset);
      text.remove_prefix(end + mark.size());
    }
    return out;
  }

  std::string code(std::string_view text) const {
    std::string out;
    for (const auto line : std::views::split(text, '\n')) {
      out += fmt::format("    {}{}{}\n", style_.dim, std::string_view(line), style_.reset);
    }
    return out + '\n';
  }

  std::string table(const Block& block) const {
    std::vector<size_t> widths;
    size_t before_last = 0;
    for (size_t column = 0; column + 1 < block.header.size(); ++column) {
      size_t width = length(block.header[column]);
      for (const auto& row : block.rows) width = std::max(width, length(row[column]));
      widths.push_back(width);
      before_last += width + 2;
    }
    if (!widths.empty() && before_last + kRoomForLastColumn > width_) return stacked(block);
    widths.push_back(std::max(width_ - std::min(before_last, width_), kMinLastColumn));
    return in_columns(block, widths);
  }

  std::string in_columns(const Block& block, const std::vector<size_t>& widths) const {
    const size_t last = widths.size() - 1;
    std::vector<std::string> titles, rules;
    for (size_t column = 0; column <= last; ++column) {
      titles.push_back(pad(block.header[column], widths[column]));
      rules.push_back(repeated("─", widths[column]));
    }
    const std::string title = fmt::format("{}", fmt::join(titles, "  "));
    std::string out = fmt::format("{}{}{}\n{}{}{}\n", style_.bold, without_end(title), style_.reset,
                                  style_.dim, fmt::join(rules, "  "), style_.reset);
    for (const auto& row : block.rows) {
      bool first_line = true;
      for (const std::string& text : wrap(row[last], widths[last])) {
        std::string line;
        for (size_t column = 0; column < last; ++column) {
          std::string cell = pad(first_line ? row[column] : "", widths[column]);
          if (first_line && column == 0)
            cell = fmt::format("{}{}{}", style_.cyan, cell, style_.reset);
          line += cell + "  ";
        }
        out += fmt::format("{}\n", without_end(line + text));
        first_line = false;
      }
    }
    return out + '\n';
  }

  std::string stacked(const Block& block) const {
    const size_t last = block.header.size() - 1;
    size_t label_width = 0;
    for (size_t column = 1; column < last; ++column) {
      label_width = std::max(label_width, length(block.header[column]));
    }
    std::string out;
    for (const auto& row : block.rows) {
      out += fmt::format("{}{}{}{}\n", style_.bold, style_.cyan, row[0], style_.reset);
      for (size_t column = 1; column < last; ++column) {
        out += fmt::format("  {}{}{}  {}\n", style_.dim, pad(block.header[column], label_width),
                           style_.reset, row[column]);
      }
      for (const std::string& line : wrap(row[last], width_ - 2))
        out += fmt::format("  {}\n", line);
      out += '\n';
    }
    return out + '\n';
  }

  static std::string_view without_end(std::string_view line) {
    return line.substr(0, line.find_last_not_of(' ') + 1);
  }

  const size_t width_;
  const Styles style_;
};

std::string markdown_table(const Block& block) {
  std::string out =
      fmt::format("| {} |\n|{}|\n", fmt::join(block.header, " | "),
                  fmt::join(std::vector<std::string_view>(block.header.size(), "---"), "|"));
  for (const auto& row : block.rows) {
    std::vector<std::string> cells;
    for (std::string cell : row) {
      for (size_t at = 0; (at = cell.find('|', at)) != cell.npos; at += 2) cell.insert(at, "\\");
      cells.push_back(std::move(cell));
    }
    out += fmt::format("| {} |\n", fmt::join(cells, " | "));
  }
  return out + '\n';
}

}  // namespace

std::vector<Block> manual_blocks() {
  std::vector<Block> blocks = {
      {kH1, "kelbrant — command reference"},
      {kPara, "a distributed, temporal knowledge-graph memory database for AI agents"},
      {kPara,
       "Generated from the command model and the settings catalog — exhaustive by construction. "
       "Configuration precedence, highest first: **CLI flag → `KELBRANT_*` env → config file "
       "(`--config`) → built-in default**."},
      {kH2, "Commands"},
  };
  for (const CommandSpec& command : all_commands()) describe(command, blocks);

  blocks.push_back({kH2, "Configuration settings"});
  blocks.push_back(
      {kPara,
       "kelbrant has **no config file input by default** — a node is configured by `KELBRANT_*` "
       "environment variables and `kelbrant serve` flags over the built-in defaults below. A "
       "`kelbrant config export` file passed to `kelbrant serve --config` layers under env and "
       "flags (it can set the env-backed settings, not `--data-dir`/`--listen`/`--tls`). "
       "**Mutability** is how a value can change: `startup only` (fixed at boot) or `runtime "
       "(cluster: Raft)` (also changeable live cluster-wide through the admin settings API — the "
       "value here is only the boot default)."});
  Block table{.kind = kTable,
              .header = {"Setting", "Env var", "serve flag", "Default", "Mutability", "Notes"}};
  for (const settings::SettingDef* row : settings::startup_settings()) {
    table.rows.push_back({std::string(row->key), or_dash(row->env_var ? row->env_var : ""),
                          or_dash(row->serve_flag), or_dash(row->default_value),
                          std::string(mutability(*row)), std::string(row->description)});
  }
  blocks.push_back(std::move(table));
  blocks.push_back({kPara,
                    "Inspect what a process resolves with `kelbrant config show`, or dump a "
                    "documented reference with `kelbrant config export`. Whatever else can be "
                    "changed while a cluster runs is listed in the console under Settings, and by "
                    "the method `SettingsService.GetSettings`."});
  return blocks;
}

std::string to_markdown(const std::vector<Block>& blocks) {
  std::string out;
  for (const Block& block : blocks) {
    switch (block.kind) {
      case kH1:
        out += fmt::format("# {}\n\n", block.text);
        break;
      case kH2:
        out += fmt::format("## {}\n\n", block.text);
        break;
      case kH3:
        out += fmt::format("### `{}`\n\n", block.text);
        break;
      case kPara:
        out += fmt::format("{}\n\n", block.text);
        break;
      case kCode:
        out += fmt::format("```sh\n{}\n```\n\n", block.text);
        break;
      case kTable:
        out += markdown_table(block);
        break;
    }
  }
  return out;
}

std::string to_terminal(const std::vector<Block>& blocks, size_t width, bool colour) {
  const Terminal terminal(width, colour);
  std::string out;
  for (const Block& block : blocks) out += terminal.render(block);
  return out;
}

std::string manual() {
  if (isatty(STDOUT_FILENO) == 0) return to_markdown(manual_blocks());
  const std::optional<uint64_t> columns =
      parse_decimal(trim_white_space(env_text("COLUMNS").value_or("")));
  const size_t width =
      columns ? std::clamp<uint64_t>(*columns, kMinWidth, kMaxWidth) : kDefaultWidth;
  return to_terminal(manual_blocks(), width, std::getenv("NO_COLOR") == nullptr);
}

}  // namespace kelbrant::cli
