#include "service/testing/model_node.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using testing::HasSubstr;

TEST(RegisterProfile, ServesTheNextCall) {
  const inference::ModelServer models;
  const ModelNode node;
  const auto profile = [&](std::string id, pb::BackendKind kind, std::vector<std::string> roles) {
    return pb::InferenceProfile{.profile_id = id,
                                .backend_kind = kind,
                                .model = "m",
                                .base_url = models.url(),
                                .assign_roles = std::move(roles)};
  };
  const auto sent = [&](pb::InferenceProfile profile) {
    return node.call(pb::AdminService::kRegisterProfile,
                     pb::RegisterProfileRequest{.profile = std::move(profile)});
  };

  auto talks = profile("a", pb::BackendKind::kOpenaiCompat, {"summarizer", "embedder"});
  talks.extra_body_json = R"({ "b": 1, "a": {"c": [ ]} })";
  const pb::InferenceProfile stored = *must(sent(talks)).profile;
  EXPECT_TRUE(stored.capabilities->embeddings);
  EXPECT_EQ(stored.extra_body_json, R"({"a":{"c":[]},"b":1})");
  EXPECT_TRUE(stored.assign_roles.empty());
  const auto answer = node.call(pb::QueryService::kGenerate, pb::GenerateRequest{.user = "Who?"});
  EXPECT_THAT(must(answer).text, HasSubstr("understands nothing"));

  // Without its weights, a local model is known and can do nothing.
  const auto local = must(sent(profile("l", pb::BackendKind::kTensorLocal, {})));
  EXPECT_EQ(local.profile->capabilities, pb::Capabilities());

  const auto refused = [&](const pb::InferenceProfile& profile) {
    return error_text(sent(profile));
  };
  EXPECT_EQ(refused(profile("b", pb::BackendKind::kAnthropicApi, {"embedder"})),
            "FAILED_PRECONDITION: role embedder requires embeddings, but profile b has "
            "capabilities.embeddings=false");
  EXPECT_EQ(refused(profile("l", pb::BackendKind::kTensorLocal, {"embedder"})),
            "FAILED_PRECONDITION: role embedder requires embeddings, but profile l has "
            "capabilities.embeddings=false");
  EXPECT_EQ(refused(profile("b", pb::BackendKind::kOpenaiCompat, {"extractor", "Extractor"})),
            "INVALID_ARGUMENT: unknown pipeline role in assign_roles");
  EXPECT_EQ(refused(profile("b", static_cast<pb::BackendKind>(8), {})),
            "INVALID_ARGUMENT: unknown backend_kind");
  EXPECT_EQ(refused(profile("b", static_cast<pb::BackendKind>(-1), {})),
            "INVALID_ARGUMENT: unknown backend_kind");
  auto listed = profile("b", pb::BackendKind::kOpenaiCompat, {});
  listed.extra_body_json = "[]";
  EXPECT_EQ(refused(listed), "INVALID_ARGUMENT: invalid extra_body_json");
  EXPECT_EQ(node.registry->snapshot().find_profile("b"), nullptr);
  EXPECT_EQ(must(node.registry->snapshot().profile_for(inference::PipelineRole::kEmbedder)).id,
            "a");
}

}  // namespace
}  // namespace kelbrant::service
