#include "cli/admin/options.h"

#include <algorithm>
#include <utility>

#include <fmt/core.h>

#include "cli/options.h"

namespace kelbrant::cli {
namespace {

AdminTarget target(const Options& given) {
  AdminTarget node;
  node.address = given.get("--addr").value_or(std::move(node.address));
  node.token = given.get("--token");
  return node;
}

}  // namespace

Parsed<WipeArgs> parse_wipe_args(Words words) {
  const Options given = TRY(Options::parse("admin wipe", words));
  if (given.has("--help")) return std::nullopt;
  WipeArgs args{
      .node = target(given), .group = given.get("--group"), .confirm = given.has("--confirm")};
  if (given.has("--all")) {
    if (args.group) return fail(std::string("pass either --all or --group <id>, not both"));
  } else if (args.group.value_or("").empty()) {
    // An empty id, as from an unset shell variable, must not wipe every group.
    return fail(std::string("one of --all or --group <id> is required"));
  }
  return args;
}

Parsed<MergeArgs> parse_merge_args(Words words) {
  const Options given = TRY(Options::parse("admin merge-entities", words));
  if (given.has("--help")) return std::nullopt;
  MergeArgs args{.node = target(given),
                 .group = given.get("--group").value_or(""),
                 .winner = given.get("--winner").value_or(""),
                 .losers = given.all("--loser"),
                 .reason = given.get("--reason").value_or(""),
                 .confirm = given.has("--confirm")};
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
