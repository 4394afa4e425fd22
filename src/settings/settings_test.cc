#include <set>

#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "settings/resolver.h"

namespace kelbrant::settings {
namespace {

TEST(Registry, HoldsRowsThatAgreeWithThemselves) {
  std::set<std::string_view> keys;
  size_t editable = 0;
  for (const SettingDef& row : all_settings()) {
    SCOPED_TRACE(row.key);
    EXPECT_TRUE(keys.insert(row.key).second);
    EXPECT_EQ(find_setting(row.key), &row);
    EXPECT_FALSE(row.description.empty());
    EXPECT_EQ(row.value_type == SettingValueType::kEnum, !row.variants.empty());
    if (!row.editable) continue;
    ++editable;
    EXPECT_EQ(row.scope, SettingScope::kClusterWide);
  }
  EXPECT_EQ(keys.size(), 90);
  EXPECT_EQ(editable, 22);
  EXPECT_EQ(find_setting("search"), nullptr);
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

TEST(Resolver, PrefersTheNodeToTheClusterToTheFallback) {
  std::map<std::string, std::string, std::less<>> cluster{{"a", "1"}};
  Resolver resolver([&](std::string_view key) -> std::optional<std::string> {
    const auto found = cluster.find(key);
    return found == cluster.end() ? std::nullopt : std::optional(found->second);
  });
  EXPECT_EQ(resolver.get_u64("a", 7), 1);
  EXPECT_EQ(resolver.get_u64("b", 7), 7);
  resolver.set_node("a", "2");
  EXPECT_EQ(resolver.get_u64("a", 7), 2);
  resolver.clear_node("a");
  resolver.clear_node("b");
  cluster["a"] = "3";
  EXPECT_EQ(resolver.get_u64("a", 7), 3);
  EXPECT_EQ(Resolver().cluster_override("a"), std::nullopt);
}

TEST(Resolver, ReadsValuesAsTheirTypeOrNotAtAll) {
  Resolver resolver;
  const auto with = [&](std::string text) -> const Resolver& {
    resolver.set_node("key", std::move(text));
    return resolver;
  };
  EXPECT_EQ(with(" 0.5 ").get_f64("key", 9), 0.5);
  EXPECT_EQ(with("half").get_f64("key", 9), 9);
  EXPECT_EQ(with("-5").get_i64("key", 9), -5);
  EXPECT_EQ(with("--5").get_i64("key", 9), 9);
  EXPECT_EQ(with("9223372036854775808").get_i64("key", 9), 9);
  EXPECT_EQ(with("+5").get_u64("key", 9), 5);
  for (const char* text : {" 5", "-5", "+", ""}) EXPECT_EQ(with(text).get_u64("key", 9), 9);
  EXPECT_TRUE(with(" TRUE").get_bool("key", false));
  EXPECT_FALSE(with("0").get_bool("key", true));
  EXPECT_FALSE(with("yes").get_bool("key", false));
}

TEST(Resolver, TellsPeopleWhereAValueComesFrom) {
  Resolver resolver;
  const auto shown = [&](std::string_view key) {
    const auto [value, source] = resolver.resolve_display(*find_setting(key));
    return value + " from " + std::string(source);
  };
  const ScopedEnv set("KELBRANT_LLM_TIMEOUT_SECS", "30");
  const ScopedEnv empty("KELBRANT_SPLIT_QUIESCE_POLL_MS", "");
  EXPECT_EQ(shown("llm.request_timeout_secs"), "30 from env");
  EXPECT_EQ(shown("split.quiesce.poll_ms"), "20 from default");
  resolver.set_node("retrieval.clue.intents", "");
  EXPECT_EQ(shown("retrieval.clue.intents"), " from node_override");
}

}  // namespace
}  // namespace kelbrant::settings
