#include "base/testing/test.h"
#include "cli/admin/options.h"
#include "cli/admin/reports.h"

namespace kelbrant::cli {
namespace {

using WordList = std::vector<std::string_view>;

TEST(AdminOptions, RefuseWhatIsUnclear) {
  const std::pair<WordList, std::string_view> wipes[] = {
      {{}, "one of --all or --group <id> is required"},
      {{"--confirm"}, "one of --all or --group <id> is required"},
      {{"--group", "", "--confirm"}, "one of --all or --group <id> is required"},
      {{"--group", "", "--all"}, "pass either --all or --group <id>, not both"},
      {{"--all", "--group", "a"}, "pass either --all or --group <id>, not both"},
      {{"--all", "--addr"}, "--addr requires a value"},
      {{"--group=a"}, "unknown argument '--group=a'"},
      {{"--winner", "--help"}, "unknown argument '--winner'"},
  };
  for (const auto& [words, problem] : wipes) EXPECT_EQ(parse_wipe_args(words).error(), problem);

  const std::pair<WordList, std::string_view> merges[] = {
      {{}, "--group <id> is required"},
      {{"--group", "g", "--loser", "b"}, "--winner <uuid> is required"},
      {{"--group", "g", "--winner", "a"}, "at least one --loser <uuid> is required"},
      {{"--group", "g", "--winner", "a", "--loser", "b", "--loser", "a"},
       "--winner a also appears as a --loser; a merge cannot fold an entity into itself"},
      {{"--all"}, "unknown argument '--all'"},
  };
  for (const auto& [words, problem] : merges) EXPECT_EQ(parse_merge_args(words).error(), problem);
}

TEST(AdminOptions, TakeTheirValuesAsTheyStand) {
  EXPECT_EQ(parse_wipe_args(WordList{"--all", "--help", "nonsense"}).value().has_value(), false);

  const WipeArgs one =
      parse_wipe_args(WordList{"--group", "a", "--group", "--all"}).value().value();
  EXPECT_EQ(one.group, "--all");
  EXPECT_FALSE(one.confirm);
  EXPECT_EQ(one.node.address, "http://127.0.0.1:50051");
  const WipeArgs all =
      parse_wipe_args(WordList{"--all", "--confirm", "--token", ""}).value().value();
  EXPECT_EQ(all.group, std::nullopt);
  EXPECT_TRUE(all.confirm);
  EXPECT_EQ(all.node.token, "");

  const WordList words = {"--loser", "a",       "--loser", "b",        "--loser",
                          "a",       "--group", "g",       "--winner", "w"};
  const MergeArgs merge = parse_merge_args(words).value().value();
  EXPECT_THAT(merge.losers, testing::ElementsAre("a", "b", "a"));
}

TEST(AdminReports, CountWhatWasWiped) {
  EXPECT_EQ(
      wipe_report("group \"a\"", {.deleted_counts = {{"v_vec", 2}, {"a_family_of_a_long_name", 3}},
                                  .shards_wiped = 1}),
      "wiped group \"a\" across 1 shard.\n"
      "  a_family_of_a_long_name 3\n"
      "  v_vec            2\n"
      "  total            5\n");
  EXPECT_EQ(wipe_report("ALL groups on every owner shard", {}),
            "wiped ALL groups on every owner shard across 0 shards.\n"
            "  (no rows removed — the namespace was already empty)\n");
}

TEST(AdminReports, TellWhatAMergeMoves) {
  pb::MergeEntitiesResponse reply{
      .group_id = "g",
      .winner_uuid = "w",
      .winner_name = "Ada \"A\"",
      .losers = {{.uuid = "l1", .name = "Ada L.", .incident_edges = 1},
                 {.uuid = "l2", .name = "A", .already_superseded = true, .superseded_by = "w"}},
      .edges_to_repoint = 1,
      .aliases_to_fold = {"A. L.", "Ada L."},
      .dry_run = true};
  const std::string body =
      " 2 entities into w (\"Ada \\\"A\\\"\") in group g.\n"
      "  l1 \"Ada L.\" — 1 incident edge\n"
      "  l2 \"A\" — ALREADY merged into w; skipped\n"
      "  edges repointed onto the winner: 1\n"
      "  aliases folded: A. L., Ada L.\n";
  EXPECT_EQ(merge_report(reply),
            "would merge" + body +
                "DRY RUN — nothing was written. This is destructive and hard to reverse (there is "
                "no un-merge); re-run with --confirm to proceed.\n");
  reply.dry_run = false;
  reply.applied = true;
  EXPECT_EQ(merge_report(reply), "merged" + body);
  EXPECT_EQ(merge_report({}),
            "would merge 0 entities into  (\"\") in group .\n"
            "  edges repointed onto the winner: 0\n"
            "Nothing to do — every named entity was already merged into this winner.\n");
}

}  // namespace
}  // namespace kelbrant::cli
