#include "cli/help.h"

#include "base/testing/test.h"
#include "cli/commands.h"
#include "cli/manual.h"

namespace kelbrant::cli {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Help, ListsTheCommandsOfOneLevel) {
  EXPECT_THAT(top_level_help(), HasSubstr("\ncommands:\n  serve     Run a node"));
  EXPECT_THAT(top_level_help(), Not(HasSubstr("export")));
  EXPECT_THAT(*command_help("admin"), HasSubstr("\ncommands:\n  wipe            Flush"));
  for (const char* name : {"", "config exp", "Serve"}) EXPECT_EQ(command_help(name), std::nullopt);
}

TEST(Help, LaysOptionsOutInTwoColumns) {
  const std::string page = *command_help("serve");
  EXPECT_THAT(page,
              HasSubstr("\n  --data-dir <path>         On-disk store directory for this node. "
                        "[required]\n"));
  EXPECT_THAT(page, HasSubstr("\n  --ui-listen <addr>        Address the embedded admin UI binds. "
                              "(default:\n                            0.0.0.0:8080)\n"));
}

TEST(Help, IsAskedForInFrontOrAnywhere) {
  const auto asks = [](std::vector<std::string_view> words) { return wants_help(words); };
  EXPECT_TRUE(asks({"help"}));
  EXPECT_TRUE(asks({"--data-dir", "x", "-h"}));
  EXPECT_FALSE(asks({"--data-dir", "help"}));
  EXPECT_FALSE(asks({}));
}

TEST(Help, WrapsWordsByWhatIsSeenOfThem) {
  EXPECT_THAT(wrap("", 5), ElementsAre(""));
  EXPECT_THAT(wrap("a twelve-letter b", 5), ElementsAre("a", "twelve-letter", "b"));
  EXPECT_THAT(wrap(" \x1b[1mab\x1b[0m  é ", 4), ElementsAre("\x1b[1mab\x1b[0m é"));
}

TEST(Manual, IsMarkdownForAFile) {
  const std::string manual = to_markdown(manual_blocks());
  EXPECT_THAT(manual, StartsWith("# kelbrant — command reference\n\n"));
  EXPECT_THAT(manual, HasSubstr("\n| --tls <off\\|auto\\|manual> | off | Inter-node"));
  EXPECT_THAT(manual,
              HasSubstr("\n### `kelbrant help`\n\n**Usage:** `kelbrant help [<command>]`\n"));
  EXPECT_THAT(manual, Not(HasSubstr("\x1b")));
  for (const CommandSpec& command : all_commands()) {
    EXPECT_THAT(manual, HasSubstr(std::string(command.usage)));
  }
}

TEST(Manual, FitsTheTerminal) {
  const Block table{.kind = Block::Kind::kTable,
                    .header = {"Option", "Default", "Description"},
                    .rows = {{"--out", "keys", "a directory that is written to by this"}}};
  const Block text{.kind = Block::Kind::kPara, .text = "**all `of` it** is `code`, a ` and a **"};
  EXPECT_EQ(to_terminal({table}, 50, false),
            "Option  Default  Description\n"
            "──────  ───────  ─────────────────────────────────\n"
            "--out   keys     a directory that is written to by\n"
            "                 this\n\n");
  EXPECT_EQ(to_terminal({table}, 46, true),
            "\x1b[1m\x1b[36m--out\x1b[0m\n"
            "  \x1b[2mDefault\x1b[0m  keys\n"
            "  a directory that is written to by this\n\n\n");
  EXPECT_EQ(to_terminal({text}, 60, true),
            "\x1b[1mall `of` it\x1b[0m is \x1b[2mcode\x1b[0m, a ` and a **\n\n");
}

}  // namespace
}  // namespace kelbrant::cli
