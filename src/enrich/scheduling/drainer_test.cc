#include "enrich/scheduling/drainer.h"

#include "base/testing/test.h"
#include "enrich/scheduling/testing/waiting_shard.h"
#include "inference/remote/testing/model_server.h"
#include "storage/testing/samples.h"

namespace kelbrant::enrich {
namespace {

using inference::PipelineRole;

class DrainerTest : public testing::Test, protected WaitingShard {
 protected:
  void assign(PipelineRole role) {
    roles->change([&](inference::RoleRegistry& registry) {
      auto profile = models.profile(inference::BackendKind::kOpenAiCompat);
      profile.id = "p";
      registry.register_profile(profile);
      registry.assign(role, "p");
    });
  }

  const inference::ModelServer models;
  const std::shared_ptr<inference::SharedRoleRegistry> roles =
      std::make_shared<inference::SharedRoleRegistry>();
  EnrichmentDrainer drainer{{.node_id = "n1",
                             .engine = shard.engine(),
                             .roles = roles,
                             .prompts = prompts,
                             .memory_ops = ops},
                            {}};
};

// Roles are assigned one at a time. Beginning before the last one would fail every turn.
TEST_F(DrainerTest, BeginsWhenAllModelsAreThere) {
  const Uuid16 first = add_turn("g", "s", "I like tea.");
  const auto reason = [&] {
    const auto pipelines = ops->pipelines.all();
    return pipelines.empty() ? "" : pipelines.front().reason;
  };
  for (const PipelineRole role :
       {PipelineRole::kExtractor, PipelineRole::kReflexion, PipelineRole::kResolver,
        PipelineRole::kTemporal, PipelineRole::kInvalidator, PipelineRole::kEmbedder}) {
    const std::string missing =
        "resolving roles: no profile is assigned to role " + role.canonical_name();
    ASSERT_TRUE(eventually([&] { return reason() == missing; })) << reason();
    EXPECT_EQ(state(first), pb::EnrichState::kPending);
    assign(role);
  }
  ASSERT_TRUE(eventually([&] { return state(first) == pb::EnrichState::kEnriched; }));
  EXPECT_FALSE(ops->pipelines.all().front().gated);

  // A new turn ends its sleep.
  const Uuid16 second = add_turn("g", "s", "And coffee.");
  ASSERT_TRUE(eventually([&] { return state(second) == pb::EnrichState::kEnriched; }));
}

}  // namespace
}  // namespace kelbrant::enrich
