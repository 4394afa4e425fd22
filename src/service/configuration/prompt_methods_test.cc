#include "inference/remote/testing/model_server.h"
#include "meta/testing/test_meta_group.h"
#include "service/configuration/cluster_prompts.h"
#include "service/models/model_config.h"
#include "service/testing/test_node.h"

namespace kelbrant::service {
namespace {

using inference::Json;
using inference::PipelineRole;
using inference::PromptRegistry;
using pb::PromptService;
using testing::HasSubstr;
using testing::StartsWith;

constexpr std::string_view kRole = "dream_consolidation";
constexpr inference::PromptRole kDreams = kRole;

class Prompts : public testing::Test {
 protected:
  template <typename Method>
  auto call(Method method, const typename Method::Request& request) const {
    return node.call(method, request);
  }
  auto update(std::string source, uint64_t base_config_version = 0) const {
    return call(PromptService::kUpdatePrompt, {.role = std::string(kRole),
                                               .base_version = "v1",
                                               .source = std::move(source),
                                               .base_config_version = base_config_version});
  }
  pb::RunPromptResponse run(pb::RunPromptRequest request) const {
    request.role = kRole;
    return must(call(PromptService::kRunPrompt, request));
  }

  meta::TestMetaGroup group;
  const std::shared_ptr<meta::MetaGroup> meta = group.handle();
  const std::shared_ptr<PromptRegistry> registry = std::make_shared<PromptRegistry>();
  const std::shared_ptr<inference::SharedRoleRegistry> roles =
      std::make_shared<inference::SharedRoleRegistry>();
  const TempDir dir;
  const TestNode node{dir.path(),
                      {.prompts = registry,
                       .cluster_prompts = std::make_shared<ClusterPrompts>(registry, meta),
                       .model_config = std::make_shared<const ModelConfig>(meta),
                       .roles = roles}};
};

TEST_F(Prompts, AreEditedForTheWholeCluster) {
  EXPECT_EQ(must(call(PromptService::kListPrompts, {})).version, 0);
  const auto first = must(update("one"));
  EXPECT_EQ(std::tuple(first.version, first.revision, first.effective_version),
            std::tuple(1, 1, "v1+r1"));
  const auto second = must(update("two", 1));
  EXPECT_EQ(std::tuple(second.version, second.revision, second.effective_version),
            std::tuple(2, 2, "v1+r2"));
  EXPECT_EQ(error_text(update("three", 1)),
            "ABORTED: stale base_config_version; the current version is 2");

  const auto shown =
      must(call(PromptService::kGetPrompt, {.role = std::string(kRole), .base_version = "v1"}));
  EXPECT_EQ(shown.sample_render, "two");
  EXPECT_EQ(shown.prompt->layer, "override");
  EXPECT_NE(shown.prompt->default_source, "two");
  EXPECT_FALSE(Json::parse(shown.sample_context_json).empty());

  // Another node of the cluster, and this one after a restart.
  const auto other = std::make_shared<PromptRegistry>();
  ClusterPrompts prompts(other, meta);
  EXPECT_EQ(must(prompts.refresh()).version, 2);
  EXPECT_EQ(other->get(kDreams, "v1")->effective_version, "v1+r2");

  const auto reset =
      must(call(PromptService::kResetPrompt, {.role = std::string(kRole), .base_version = "v1"}));
  EXPECT_EQ(std::tuple(reset.version, reset.revision, reset.effective_version),
            std::tuple(3, 0, "v1"));
  must(prompts.refresh());
  EXPECT_EQ(other->get(kDreams, "v1")->effective_version, "v1");

  // What was read with the first two is outdated, and must not pass for current.
  EXPECT_EQ(must(update("three")).effective_version, "v1+r3");
}

TEST_F(Prompts, GetAnotherRevisionThanThoseOfOtherNodes) {
  must(update("one"));
  group.miss(pb::MetaCommand::set_prompt_override({.role = std::string(kRole),
                                                   .base_version = "v1",
                                                   .source = "two",
                                                   .revision = 2,
                                                   .base_config_version = 1}));
  EXPECT_EQ(must(update("three")).effective_version, "v1+r3");
}

TEST_F(Prompts, StayAsTheyAreWhileTheEditsCannotBeRead) {
  must(update("one"));
  rivize::Txn txn = meta->store->begin();
  must(txn.put(meta::m_state(*meta->store), meta::m_state_key(meta::StateTag::kPromptOverrides),
               "\xff"));
  must(txn.commit());
  EXPECT_THAT(error_text(call(PromptService::kListPrompts, {})),
              StartsWith("INTERNAL: the prompt overrides cannot be read: "));
  EXPECT_EQ(registry->get(kDreams, "v1")->effective_version, "v1+r1");
}

TEST_F(Prompts, AreRefusedUnlessTheyRender) {
  EXPECT_EQ(error_text(call(PromptService::kGetPrompt, {.role = "Extractor"})),
            "INVALID_ARGUMENT: unknown prompt role \"Extractor\"");
  EXPECT_EQ(error_text(call(PromptService::kUpdatePrompt,
                            {.role = std::string(kRole), .base_version = "v9"})),
            "NOT_FOUND: no compiled-in template dream_consolidation@v9 to override");
  EXPECT_THAT(error_text(update("{{ nobody }}")),
              testing::AllOf(StartsWith("INVALID_ARGUMENT: "), HasSubstr("nobody")));
  const auto failed = run({.source = "{{ nobody }}"});
  EXPECT_THAT(failed.error, StartsWith("template error: "));
  EXPECT_EQ(failed.rendered_prompt, "");
  EXPECT_EQ(must(call(PromptService::kListPrompts, {})).version, 0);
}

TEST_F(Prompts, AreTriedOnAModel) {
  EXPECT_THAT(run({.source = "Hi"}).error,
              StartsWith("role dream_consolidation has no configured model: "));
  const inference::ModelServer models;
  roles->change([&](inference::RoleRegistry& registry) {
    inference::InferenceProfile profile = models.profile(inference::BackendKind::kOpenAiCompat);
    profile.id = "dreams";
    registry.register_profile(profile);
    registry.assign(PipelineRole::kDreamer, "dreams");
  });
  const auto answer = run({.source = "Hi", .provider_id = "only one of the two"});
  EXPECT_EQ(answer.error, "");
  EXPECT_EQ(answer.model, "dreams");
  EXPECT_EQ(answer.rendered_prompt, "Hi");
  EXPECT_THAT(answer.output, HasSubstr("understands nothing"));

  const auto upsert = [&](pb::Provider provider, Bytes sealed_key) {
    provider.kind = pb::ProviderKind::kOpenaiCompat;
    provider.base_url = models.url();
    const auto action = sealed_key.empty() ? pb::KeyAction::kKeep : pb::KeyAction::kSet;
    must(meta->proposer->propose(pb::MetaCommand::upsert_provider(
        {.provider = provider, .sealed_api_key = sealed_key, .key_action = action})));
  };
  upsert({.id = "open"}, "");
  upsert({.id = "sealed"}, "blob");
  upsert({.id = "unset", .api_key_env_ref = "KELBRANT_TEST_NO_API_KEY"}, "");
  const auto run_at = [&](std::string provider) {
    return run({.source = "Hi", .provider_id = std::move(provider), .model_id = "m"});
  };
  EXPECT_EQ(run_at("open").model, "open/m");
  EXPECT_THAT(run_at("open").output, HasSubstr("understands nothing"));
  EXPECT_THAT(run_at("sealed").error, HasSubstr("needs an env-ref key for provider \"sealed\""));
  EXPECT_THAT(run_at("unset").error,
              HasSubstr("env var KELBRANT_TEST_NO_API_KEY for provider \"unset\" is unset"));
  EXPECT_EQ(run_at("none").error, "unknown provider \"none\" in the LLM config");
}

}  // namespace
}  // namespace kelbrant::service
