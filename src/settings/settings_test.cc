#include <filesystem>
#include <set>

#include "base/files/file.h"
#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "settings/resolver.h"
#include "settings/startup.h"

namespace kelbrant::settings {
namespace {

TEST(Registry, HoldsRowsThatAgreeWithThemselves) {
  std::set<std::string_view> keys;
  for (const SettingDef& row : all_settings()) {
    SCOPED_TRACE(row.key);
    EXPECT_TRUE(keys.insert(row.key).second);
    EXPECT_EQ(find_setting(row.key), &row);
    EXPECT_FALSE(row.description.empty());
    EXPECT_FALSE(category_of(row).name.empty());
    EXPECT_TRUE(row.default_value.empty() || normalised_value(row, row.default_value));
  }
  EXPECT_EQ(find_setting("search"), nullptr);
}

// Code reads a setting by its key. A row whose key appears nowhere in it shows a number that
// nothing uses, and has to say so. Flags are read by their names.
TEST(Registry, SaysWhichSettingsChangeNothing) {
  std::string sources;
  for (const auto& file :
       std::filesystem::recursive_directory_iterator(KELBRANT_SOURCE_DIR "/src")) {
    const std::string name = file.path().filename();
    const bool is_source = name.ends_with(".cc") || name.ends_with(".h");
    if (!is_source || name.ends_with("_test.cc") || name == "catalog.h") continue;
    sources += must(FileSystem::real().read_file(file.path(), 1 << 20));
  }
  for (const SettingDef& row : all_settings()) {
    const bool is_information =
        row.env_var && !std::string_view(row.env_var).starts_with("KELBRANT_");
    if (!row.serve_flag.empty() || is_information) continue;
    EXPECT_NE(sources.contains('"' + std::string(row.key) + '"'),
              row.description.contains("Changes nothing"))
        << row.key;
  }
}

TEST(Registry, TellsWhatAValueMustKeepTo) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"retrieval.clue.max_clues", "min=1,max=5"},
      {"retrieval.clue.style", "questions|evidence|both"},
      {"retrieval.ppr.damping", ""},
  };
  for (const auto& [key, constraints] : cases) {
    EXPECT_EQ(rendered_constraints(*find_setting(key)), constraints);
  }
}

TEST(Startup, TakesWhatTheVariableSaysOrTheDefault) {
  const struct {
    const char* text;
    uint64_t heartbeat_ms;
    std::string error;
  } cases[] = {
      {nullptr, 200, ""},
      {"", 200, ""},
      {"+50", 50, ""},
      {"0", 200, "raft.heartbeat_ms must be >= 1, got 0"},
      {" 50", 200, "raft.heartbeat_ms expects a non-negative integer, got \" 50\""},
      {"1s", 200, "raft.heartbeat_ms expects a non-negative integer, got \"1s\""},
  };
  for (const auto& [text, heartbeat_ms, error] : cases) {
    const ScopedEnv variable("KELBRANT_RAFT_HEARTBEAT_MS", text);
    EXPECT_EQ(startup_number("raft.heartbeat_ms"), heartbeat_ms);
    const std::vector<InvalidValue> wrong = wrong_variables();
    EXPECT_EQ(wrong.size(), error.empty() ? 0 : 1);
    for (const InvalidValue& variable : wrong) {
      EXPECT_EQ(variable.message(), "KELBRANT_RAFT_HEARTBEAT_MS: " + error);
    }
  }
}

// Any word turns a switch on, but not one that can lose data.
TEST(Startup, SwitchesAreOnUnlessTheySayNo) {
  const struct {
    const char* text;
    bool disables_dreams, disables_syncing, is_wrong;
  } cases[] = {
      {nullptr, false, false, false}, {"", false, false, false},   {"0", false, false, false},
      {"False", false, false, false}, {"no", false, false, false}, {"off", false, false, false},
      {"1", true, true, false},       {"true", true, true, false}, {"yes", true, true, false},
      {"TRUE", true, false, true},    {"on", true, false, true},   {"x", true, false, true}};
  for (const auto& [text, disables_dreams, disables_syncing, is_wrong] : cases) {
    SCOPED_TRACE(text ? text : "unset");
    const ScopedEnv dreams("KELBRANT_DREAM_OPS_DISABLE", text);
    const ScopedEnv syncing("KELBRANT_UNSAFE_NO_FSYNC", text);
    EXPECT_EQ(startup_switch("dream.ops_disable"), disables_dreams);
    EXPECT_EQ(startup_switch("storage.unsafe_no_fsync"), disables_syncing);
    EXPECT_EQ(wrong_variables().size(), is_wrong);
  }
}

// Invalid overrides are ignored.
TEST(Resolver, PrefersTheNodeToTheClusterToTheFlagToTheVariable) {
  constexpr const char* kKey = "llm.request_timeout_secs";
  std::optional<std::string> stored = "x";
  Resolver resolver([&](std::string_view) { return stored; });
  const auto now = [&](const Resolver& from) {
    const auto [value, source] = from.resolve_display(*find_setting(kKey));
    EXPECT_EQ(std::to_string(from.get_u64("llm.request_timeout_secs")), value);
    return value + " from " + std::string(source);
  };
  EXPECT_EQ(now(resolver), "0 from default");
  const ScopedEnv variable("KELBRANT_LLM_TIMEOUT_SECS", "30");
  EXPECT_EQ(now(resolver), "30 from env");
  EXPECT_EQ(now(Resolver({}, {{kKey, "40"}})), "40 from flag");
  stored = "50";
  EXPECT_EQ(now(resolver), "50 from cluster_override");
  resolver.set_node(kKey, "60");
  EXPECT_EQ(now(resolver), "60 from node_override");
  resolver.clear_node(kKey);
  EXPECT_EQ(now(resolver), "50 from cluster_override");
}

TEST(Resolver, DoesNotShowSecrets) {
  const ScopedEnv variable("KELBRANT_DOC_SEAL_KEY", "abc");
  EXPECT_EQ(Resolver().resolve_display(*find_setting("authz.doc_seal_key")).value, "(set)");
}

}  // namespace
}  // namespace kelbrant::settings
