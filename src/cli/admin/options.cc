#include "cli/admin/options.h"

#include <algorithm>
#include <map>
#include <span>
#include <string_view>

#include <fmt/core.h>

namespace kelbrant::cli {
namespace {

// The options given, with their values in order; a switch has none. Nothing if help was asked for.
using Given = std::map<std::string_view, std::vector<std::string>>;

Parsed<Given> read_options(Words words, std::span<const std::string_view> with_value,
                           std::span<const std::string_view> switches) {
  Given given;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string_view word = words[i];
    if (word == "-h" || word == "--help") return std::nullopt;
    if (std::ranges::find(switches, word) != switches.end()) {
      given[word];
    } else if (std::ranges::find(with_value, word) == with_value.end()) {
      return fail(fmt::format("unknown argument '{}'", word));
    } else if (++i == words.size()) {
      return fail(fmt::format("{} requires a value", word));
    } else {
      given[word].emplace_back(words[i]);
    }
  }
  return given;
}

std::optional<std::string> last(const Given& given, std::string_view option) {
  const auto found = given.find(option);
  return found == given.end() ? std::nullopt : std::optional(found->second.back());
}

AdminTarget target(const Given& given) {
  AdminTarget node;
  node.address = last(given, "--addr").value_or(std::move(node.address));
  node.token = last(given, "--token");
  return node;
}

}  // namespace

Parsed<WipeArgs> parse_wipe_args(Words words) {
  constexpr std::string_view kWithValue[] = {"--group", "--addr", "--token"};
  constexpr std::string_view kSwitches[] = {"--all", "--confirm"};
  const std::optional<Given> given = TRY(read_options(words, kWithValue, kSwitches));
  if (!given) return std::nullopt;
  WipeArgs args{.node = target(*given),
                .group = last(*given, "--group"),
                .confirm = given->contains("--confirm")};
  if (given->contains("--all")) {
    if (args.group) return fail(std::string("pass either --all or --group <id>, not both"));
  } else if (args.group.value_or("").empty()) {
    // An empty id, as from an unset shell variable, must not wipe every group.
    return fail(std::string("one of --all or --group <id> is required"));
  }
  return args;
}

Parsed<MergeArgs> parse_merge_args(Words words) {
  constexpr std::string_view kWithValue[] = {"--group",  "--winner", "--loser",
                                             "--reason", "--addr",   "--token"};
  constexpr std::string_view kSwitches[] = {"--confirm"};
  std::optional<Given> given = TRY(read_options(words, kWithValue, kSwitches));
  if (!given) return std::nullopt;
  MergeArgs args{.node = target(*given),
                 .group = last(*given, "--group").value_or(""),
                 .winner = last(*given, "--winner").value_or(""),
                 .losers = std::move((*given)["--loser"]),
                 .reason = last(*given, "--reason").value_or(""),
                 .confirm = given->contains("--confirm")};
  if (args.group.empty()) return fail(std::string("--group <id> is required"));
  if (args.winner.empty()) return fail(std::string("--winner <uuid> is required"));
  if (args.losers.empty()) return fail(std::string("at least one --loser <uuid> is required"));
  if (std::ranges::find(args.losers, args.winner) != args.losers.end()) {
    return fail(fmt::format(
        "--winner {} also appears as a --loser; a merge cannot fold an entity into itself",
        args.winner));
  }
  return args;
}

}  // namespace kelbrant::cli
