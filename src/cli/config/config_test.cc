#include <fstream>

#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "cli/config/command.h"
#include "cli/config/file.h"

namespace kelbrant::cli {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(ConfigCommand, ShowsTheVariablesThatAreSet) {
  const ScopedEnv lanes("KELBRANT_ENRICH_LANES", "8");
  const ScopedEnv flag("KELBRANT_ENRICH_BATCH_DISABLE", "x");
  const ScopedEnv off("KELBRANT_DREAM_OPS_DISABLE", "0");
  const ScopedEnv empty("KELBRANT_ENRICH_GROUP_PREFIX", "");
  const ScopedEnv usual("KELBRANT_LLM_TIMEOUT_SECS", "120");
  const ScopedEnv wrong("KELBRANT_MEMORY_BUDGET_BYTES", "4GB");
  const ScopedEnv secret("KELBRANT_DOC_SEAL_KEY", "abc");
  EXPECT_EQ(config_table(),
            "SETTING                        VALUE  SOURCE  MUTABILITY\n"
            "resources.memory_budget_bytes  4GB    env     startup only\n"
            "llm.timeout_secs               120    env     runtime (cluster: Raft)\n"
            "authz.doc_seal_key             (set)  env     startup only\n"
            "dream.ops_disable              false  env     startup only\n"
            "enrich.lanes                   8      env     startup only\n"
            "enrich.batch_disable           true   env     startup only\n");
}

TEST(ConfigCommand, DocumentsEverySettingInItsSection) {
  const ScopedEnv quoted("KELBRANT_ENRICH_GROUP_PREFIX", R"(a"\b)");
  const std::string reference = config_reference();
  EXPECT_THAT(reference, HasSubstr("\n  group_prefix: \"a\\\"\\\\b\"  # from: env\n"));
  EXPECT_THAT(reference, HasSubstr("\n  flush_max_age_ms: 300000  # from: default\n"));
  EXPECT_THAT(reference, HasSubstr("\n  ui_listen: \"0.0.0.0:8080\"  # from: default\n"));
  EXPECT_THAT(reference, HasSubstr("\nsplit:\n\n  quiesce:\n\n"
                                   "    # Poll interval of the shard-split quiesce barrier."));
  EXPECT_THAT(reference, HasSubstr("\n  # type: unsigned integer >= 1\n"
                                   "  # env: KELBRANT_LLM_MAX_INFLIGHT\n"
                                   "  # mutability: startup only\n"
                                   "  max_inflight: 6  # from: default\n"));
}

TEST(ConfigFile, ReadsItsSubsetOfYaml) {
  const auto entries = parse_config(
      "top: 1\r\n"
      "llm:  # a section\n"
      "  # a comment\n"
      "  max_inflight: 8 # cut off\n"
      "  colour: a#b\n"
      "\tquoted: \" a \\\"b\\n \" ignored\n"
      "split:\n"
      "  quiesce:\n"
      "    open: \"no end\\");
  ASSERT_OK(entries);
  EXPECT_THAT(*entries,
              ElementsAre(ConfigEntry{"top", "1"}, ConfigEntry{"llm.max_inflight", "8"},
                          ConfigEntry{"llm.colour", "a#b"}, ConfigEntry{"llm.quoted", " a \"bn "},
                          ConfigEntry{"split.quiesce.open", "no end"}));
  EXPECT_EQ(error_text(parse_config("a: 1\n\n- \"x\"")),
            "line 3: expected `key: value`, got \"- \\\"x\\\"\"");
  EXPECT_EQ(error_text(parse_config(": 1")), "line 1: empty key");
}

class ConfigFileTest : public testing::Test {
 protected:
  std::string write(std::string_view text) {
    std::ofstream(dir_ / "config.yaml") << text;
    return dir_ / "config.yaml";
  }

  const TempDir dir_;
  const ScopedEnv config_{"KELBRANT_CONFIG", nullptr};
  const ScopedEnv node_id_{"KELBRANT_NODE_ID", nullptr};
  const ScopedEnv inflight_{"KELBRANT_LLM_MAX_INFLIGHT", nullptr};
  const ScopedEnv batch_{"KELBRANT_ENRICH_BATCH_DISABLE", nullptr};
  const ScopedEnv timeout_{"KELBRANT_LLM_TIMEOUT_SECS", nullptr};
};

TEST_F(ConfigFileTest, SetsOnlyWhatDiffersAndIsNotSetYet) {
  const std::string path = write(
      "cluster:\n  node_id: 3\n  listen: \"0.0.0.0:1\"\n"
      "llm:\n  max_inflight: 8\n  request_timeout_secs: 7\n"
      "enrich:\n  batch_disable: yes\n  lanes: 32\n"
      "dream:\n  ops_disable: no\n");
  const ScopedEnv inflight("KELBRANT_LLM_MAX_INFLIGHT", "4");
  EXPECT_EQ(must(load_and_apply_config(path)),
            "config: loaded " + path + " (2 setting(s) applied, 1 already set by env)");
  EXPECT_STREQ(std::getenv("KELBRANT_NODE_ID"), "3");
  EXPECT_STREQ(std::getenv("KELBRANT_LLM_MAX_INFLIGHT"), "4");
  EXPECT_STREQ(std::getenv("KELBRANT_ENRICH_BATCH_DISABLE"), "true");
  EXPECT_EQ(std::getenv("KELBRANT_LLM_TIMEOUT_SECS"), nullptr);
}

TEST_F(ConfigFileTest, ChangesNothingIfALineIsWrong) {
  const std::string path = write("cluster:\n  node_id: 3\nnonsense\n");
  EXPECT_EQ(error_text(load_and_apply_config(path)),
            "config file " + path + ": line 3: expected `key: value`, got \"nonsense\"");
  EXPECT_EQ(std::getenv("KELBRANT_NODE_ID"), nullptr);
}

TEST_F(ConfigFileTest, IsLookedForWhereTheUserSaysAndThenAtHome) {
  EXPECT_THAT(error_text(load_and_apply_config(dir_ / "missing")), HasSubstr("does not exist"));
  const ScopedEnv xdg("XDG_CONFIG_HOME", "");
  const ScopedEnv home("HOME", dir_.path().c_str());
  EXPECT_EQ(must(load_and_apply_config({})),
            "config: no config file found (searched: " + (dir_ / ".config/kelbrant/config.yaml") +
                "); using env + defaults");
  const std::string path = write("x: 1");
  const ScopedEnv named("KELBRANT_CONFIG", path.c_str());
  EXPECT_EQ(must(load_and_apply_config({})), "config: loaded " + path + " (0 setting(s) applied)");
}

TEST_F(ConfigFileTest, TakesBackWhatWasExported) {
  const std::string path = write(config_reference());
  testing::internal::CaptureStderr();
  const auto loaded = load_and_apply_config(path);
  const std::string warnings = testing::internal::GetCapturedStderr();
  EXPECT_EQ(must(loaded), "config: loaded " + path + " (0 setting(s) applied)");
  EXPECT_EQ(std::ranges::count(warnings, '\n'), 8) << warnings;
  EXPECT_THAT(warnings, Not(HasSubstr("not a known setting")));
}

TEST(ConfigFlag, IsTakenOutOfTheArguments) {
  const std::vector<std::string_view> words = {"--a", "--config", "--b", "c", "--config", "d"};
  const auto flag = must(extract_config_flag(words));
  EXPECT_EQ(flag.path, "d");
  EXPECT_THAT(flag.rest, ElementsAre("--a", "c"));
  EXPECT_EQ(error_text(extract_config_flag(Words(words).first(5))), "--config requires a value");
}

}  // namespace
}  // namespace kelbrant::cli
