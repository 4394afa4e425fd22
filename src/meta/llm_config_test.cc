#include "meta/llm_config.h"

#include "meta/testing/test_state.h"

namespace kelbrant::meta {
namespace {

using Cmd = pb::MetaCommand::Cmd;
using pb::KeyAction;

class LlmConfigTest : public testing::Test {
 protected:
  pb::LlmConfig config() { return state_.read(read_llm_config).value(); }
  void upsert(KeyAction action, std::vector<pb::CatalogModel> catalog = {}) {
    state_.apply(&Cmd::set_upsert_provider,
                 {.provider = pb::Provider{.id = "p", .catalog = std::move(catalog)},
                  .sealed_api_key = "sealed",
                  .key_action = action});
  }

  TestState state_;
};

TEST_F(LlmConfigTest, EveryChangeRaisesTheVersionAndChangesTheDigest) {
  EXPECT_EQ(state_.read(read_llm_config_digest), std::nullopt);
  state_.apply(&Cmd::set_remove_provider, {.provider_id = "x"});
  EXPECT_EQ(config(), pb::LlmConfig{.version = 1});
  const auto digest = state_.read(read_llm_config_digest);
  EXPECT_EQ(digest, "25cb2e1928625463427184c68b75c50f7c5071dda298748771afa3ae9c1a129b");
  state_.apply(&Cmd::set_remove_provider, {.provider_id = "x", .base_version = 1});
  EXPECT_NE(state_.read(read_llm_config_digest), digest);
}

TEST_F(LlmConfigTest, AStaleChangeIsRefused) {
  for (int i = 0; i < 2; ++i) state_.apply(&Cmd::set_clear_role, {});
  const auto rows = state_.rows();
  EXPECT_EQ(state_.apply(&Cmd::set_clear_role, {.base_version = 1}),
            pb::MetaReply::conflict({.current_version = 2}));
  EXPECT_EQ(state_.apply(&Cmd::set_clear_prompt_override, {.base_config_version = 1}),
            pb::MetaReply::conflict({.current_version = 0}));
  EXPECT_EQ(state_.rows(), rows);
}

TEST_F(LlmConfigTest, AProviderKeepsItsKeyAndCatalog) {
  upsert(KeyAction::kSet, {{.id = "m"}});
  upsert(KeyAction::kKeep, {{.id = "other"}});
  EXPECT_TRUE(config().providers.at(0).has_key);
  EXPECT_EQ(config().providers.at(0).catalog.at(0).id, "m");
  upsert(KeyAction::kClear);
  EXPECT_FALSE(config().providers.at(0).has_key);
  EXPECT_TRUE(config().sealed_keys.empty());
}

TEST_F(LlmConfigTest, ASyncKeepsWhatWasAllowed) {
  upsert(KeyAction::kKeep, {{.id = "a", .allowed = true}, {.id = "b", .allowed = true}});
  state_.apply(&Cmd::set_set_provider_catalog, {"p", {{.id = "b"}, {.id = "c"}}, 7});
  state_.apply(&Cmd::set_set_model_allowed, {"p", "d", true});
  const std::vector<pb::CatalogModel> expected = {
      {.id = "b", .allowed = true}, {.id = "c"}, {.id = "d", .allowed = true}};
  EXPECT_EQ(config().providers.at(0).catalog, expected);
}

TEST_F(LlmConfigTest, AProviderLeavesWithAllThatRefersToIt) {
  upsert(KeyAction::kSet);
  state_.apply(&Cmd::set_set_embedder, {.embedder = pb::EmbedderConfig{.provider_id = "p"}});
  state_.apply(&Cmd::set_assign_role, {.role = "r", .provider_id = "p"});
  state_.apply(&Cmd::set_remove_provider, {.provider_id = "p", .last_dim = 8});
  const pb::LlmConfig left{.version = 4, .last_dim = 8};
  EXPECT_EQ(config(), left);
  state_.restart();
  EXPECT_EQ(config(), left);
}

TEST_F(LlmConfigTest, RolesArePoolsOfProviders) {
  const auto assign = [&](const std::string& provider, const std::string& model, bool additive) {
    state_.apply(&Cmd::set_assign_role,
                 {.role = "r", .provider_id = provider, .model_id = model, .additive = additive});
  };
  assign("p", "1", true);
  assign("q", "1", true);
  assign("p", "2", true);
  EXPECT_EQ(config().assignments,
            (std::vector<pb::RoleAssignment>{{"r", "p", "2"}, {"r", "q", "1"}}));
  state_.apply(&Cmd::set_clear_role, {.role = "r", .provider_id = "p"});
  EXPECT_EQ(config().assignments.size(), 1);
  assign("s", "3", false);
  EXPECT_EQ(config().assignments, (std::vector<pb::RoleAssignment>{{"r", "s", "3"}}));
}

TEST_F(LlmConfigTest, AReembedIsCountedWhenItStarts) {
  for (const bool reembed : {true, true, false}) {
    state_.apply(&Cmd::set_set_embedder, {.reembed = reembed});
    EXPECT_EQ(config().reembed_in_progress, reembed);
    EXPECT_EQ(config().reembed_epoch, 1);
  }
}

TEST_F(LlmConfigTest, SigningOutDropsTheTokens) {
  upsert(KeyAction::kKeep);
  state_.apply(&Cmd::set_set_chatgpt_tokens, {.provider_id = "p", .sealed_tokens = "t"});
  EXPECT_TRUE(config().providers.at(0).has_key);
  state_.apply(&Cmd::set_set_chatgpt_tokens, {.provider_id = "p"});
  EXPECT_FALSE(config().providers.at(0).has_key);
  EXPECT_TRUE(config().sealed_keys.empty());
}

TEST_F(LlmConfigTest, PromptOverridesAreSorted) {
  for (const auto& [role, version] : {std::pair("b", "1"), {"a", "2"}, {"a", "1"}, {"b", "1"}}) {
    state_.apply(&Cmd::set_set_prompt_override, {.role = role, .base_version = version});
  }
  state_.apply(&Cmd::set_clear_prompt_override, {.role = "none"});
  EXPECT_EQ(state_.read(read_prompt_overrides),
            (pb::PromptOverrides{{{"a", "1"}, {"a", "2"}, {"b", "1"}}, 5}));
}

}  // namespace
}  // namespace kelbrant::meta
