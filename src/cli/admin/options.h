// What the commands of `kelbrant admin` take. Errors are texts for the user.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "cli/help.h"

namespace kelbrant::cli {

// How to reach the node.
struct AdminTarget {
  std::string address = "http://127.0.0.1:50051";
  std::optional<std::string> token;
};

struct WipeArgs {
  AdminTarget node;
  std::optional<std::string> group;  // nothing: all of them; never empty
  bool confirm = false;
};

struct MergeArgs {
  AdminTarget node;
  std::string group;
  std::string winner;
  std::vector<std::string> losers;
  std::string reason;
  bool confirm = false;
};

// Nothing if the words ask for help.
template <typename Args>
using Parsed = Result<std::optional<Args>, std::string>;

Parsed<WipeArgs> parse_wipe_args(Words words);
Parsed<MergeArgs> parse_merge_args(Words words);

}  // namespace kelbrant::cli
