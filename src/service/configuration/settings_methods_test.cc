#include <algorithm>

#include "meta/testing/test_meta_group.h"
#include "service/testing/test_node.h"
#include "settings/resolver.h"
#include "wire/pb/settings.h"

namespace kelbrant::service {
namespace {

using pb::SettingsService;
using wire::StatusCode;

class SettingsTest : public testing::Test {
 protected:
  static Collaborators in_cluster(meta::TestMetaGroup& group) {
    return {.settings = std::make_shared<settings::Resolver>(
                [&group](std::string_view key) -> std::optional<std::string> {
                  const auto stored = group.state.read(meta::read_settings);
                  const std::string* value =
                      stored ? stored->values.get(std::string(key)) : nullptr;
                  return value ? std::optional(*value) : std::nullopt;
                }),
            .meta = group.handle()};
  }

  static pb::Setting shown(const TestNode& node, std::string_view key) {
    const auto catalog = must(node.call(SettingsService::kGetSettings, {}));
    return *std::ranges::find(catalog.settings, key, &pb::Setting::key);
  }

  TempDir dir;
  meta::TestMetaGroup group;
};

TEST_F(SettingsTest, AreListedByCategoryAndKey) {
  const TestNode node(dir.path());
  const auto catalog = must(node.call(SettingsService::kGetSettings, {}));
  ASSERT_EQ(catalog.settings.size(), settings::all_settings().size());
  EXPECT_EQ(catalog.settings.front().key, "cluster.auto_balance");
  EXPECT_EQ(catalog.settings.back().key, "graph.tree_depth_cap");
  EXPECT_EQ(shown(node, "llm.request_timeout_secs"),
            (pb::Setting{.key = "llm.request_timeout_secs",
                         .category = "Server",
                         .description = std::string(
                             settings::find_setting("llm.request_timeout_secs")->description),
                         .value_type = "duration_secs",
                         .scope = "cluster_wide",
                         .editable = true,
                         .default_value = "0",
                         .env_var = "KELBRANT_LLM_TIMEOUT_SECS",
                         .current_value = "0",
                         .source = "default",
                         .constraints = "min=0,max=3600",
                         .unit = "s"}));
}

TEST_F(SettingsTest, ChangeOnOneNodeOrInTheWholeCluster) {
  group.state.apply(pb::MetaCommand::bump_epoch({}));
  const struct {
    Collaborators node;
    std::string scope, source;
    uint64_t epoch;
  } cases[] = {{{}, "node_local_runtime", "node_override", 0},
               {in_cluster(group), "cluster_wide", "cluster_override", 1}};
  for (const auto& [collaborators, scope, source, epoch] : cases) {
    const TempDir data;
    const TestNode node(data.path(), collaborators);
    const auto update = [&](pb::UpdateSettingRequest request) {
      return must(node.call(SettingsService::kUpdateSetting, request));
    };
    EXPECT_EQ(update({.key = "retrieval.clue.max_clues", .value = " +4 "}),
              (pb::UpdateSettingResponse{.applied_value = "4", .scope = scope, .epoch = epoch}));
    EXPECT_EQ(shown(node, "retrieval.clue.max_clues").source, source);
    EXPECT_EQ(update({.key = "retrieval.clue.max_clues", .value = "x", .reset = true}),
              (pb::UpdateSettingResponse{.applied_value = "3", .scope = scope, .epoch = epoch}));
    EXPECT_EQ(shown(node, "retrieval.clue.max_clues").source, "default");
  }
}

TEST_F(SettingsTest, SayWhyTheyDoNotChange) {
  const TestNode node(dir.path(), in_cluster(group));
  const auto refusal = [&](std::string key, std::string value) {
    return node.call(SettingsService::kUpdateSetting, {.key = key, .value = value})
        .error()
        .message();
  };
  EXPECT_EQ(refusal("a\"b", "1"), R"(INVALID_ARGUMENT: unknown setting "a\"b")");
  EXPECT_EQ(refusal("cluster.listen", ""),
            R"(INVALID_ARGUMENT: setting "cluster.listen" is not runtime-editable)");
  EXPECT_EQ(refusal("debug_log.max_events", "99"),
            "INVALID_ARGUMENT: debug_log.max_events must be >= 100, got 99");
  group.fail_with("no leader");
  EXPECT_EQ(refusal("debug_log.max_events", "100"),
            "INTERNAL: propose SetSetting failed: no leader");
}

}  // namespace
}  // namespace kelbrant::service
