// The complete reference of the program, generated from its commands and its settings: a list of
// blocks, rendered as Markdown for a file or a pipe and with styles for a terminal.

#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace kelbrant::cli {

struct Block {
  enum class Kind { kH1, kH2, kH3, kPara, kTable, kCode };

  Kind kind;
  std::string text = {};  // a paragraph may have **bold** and `code`
  std::vector<std::string_view> header = {};
  std::vector<std::vector<std::string>> rows = {};  // one cell for each of the header
};

std::vector<Block> manual_blocks();

std::string to_markdown(const std::vector<Block>& blocks);
std::string to_terminal(const std::vector<Block>& blocks, size_t width, bool colour);

// In the form that suits standard output, COLUMNS and NO_COLOR.
std::string manual();

}  // namespace kelbrant::cli
