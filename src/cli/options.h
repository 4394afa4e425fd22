// The options that a command was given. The table of commands (commands.h) lists which it has; one
// with a value takes the next word, whatever that looks like.

#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "cli/help.h"

namespace kelbrant::cli {

class Options {
 public:
  // Every command has "--help", or "-h", after which nothing is read. The error is a text for the
  // user.
  static Result<Options, std::string> parse(std::string_view command, Words words);

  bool has(std::string_view option) const { return given_.contains(option); }

  // The last one counts.
  std::optional<std::string> get(std::string_view option) const;

  std::vector<std::string> all(std::string_view option) const;

 private:
  std::map<std::string_view, std::vector<std::string>> given_;  // a switch has no values
};

}  // namespace kelbrant::cli
