#include "base/testing/test.h"
#include "enrich/replay.h"
#include "graph/queues/checkpoints.h"
#include "service/testing/test_node.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using enum pb::EnrichState;

class ReplayMethods : public testing::Test {
 protected:
  // A turn whose enrichment has come this far, under the prompts of that time.
  std::string add(pb::EnrichState state, enrich::StageVersions versions,
                  pb::EnrichState stage = kPending) {
    const std::string text =
        must(node.call(pb::MemoryService::kAddEpisode, {.group_id = "g"})).episode_uuid;
    const graph::Uuid16 episode = *storage::parse_uuid(text);
    must(node.engine().commit(exec::CommitMode::kForeground, [&](exec::Batch& batch) -> Result<> {
      pb::EnrichCheckpoint checkpoint = *TRY(graph::read_checkpoint(batch.at, episode));
      checkpoint.state = state;
      checkpoint.stage = std::to_underlying(stage);
      checkpoint.stage_prompt_versions = versions;
      batch.add(enrich::put_checkpoint({episode, std::move(checkpoint)}, kPending));
      return {};
    }));
    return text;
  }

  // An administrator has no right over the group itself.
  auto replay(const std::string& episode, bool dry_run = false) {
    return node.call(pb::AdminService::kReplayEnrichment,
                     {.episode_uuid = episode, .group_id = "g", .dry_run = dry_run},
                     Caller::reader("administration"));
  }

  TempDir dir;
  const std::shared_ptr<inference::PromptRegistry> prompts =
      std::make_shared<inference::PromptRegistry>();
  TestNode node{dir.path(), {.prompts = prompts}};
  const enrich::StageVersions current = enrich::current_stage_versions(*prompts);
};

TEST_F(ReplayMethods, EnrichesAgainWhatRanUnderAnotherPrompt) {
  enrich::StageVersions old = current;
  old[4] = "v0";
  const std::string episode = add(kEnriched, old);
  const pb::ReplayEnrichmentResponse plan{
      .outdated_stages = {4}, .rewound_to = kPending, .dry_run = true};
  EXPECT_EQ(must(replay(episode, true)), plan);
  EXPECT_EQ(must(replay(episode, true)), plan) << "a dry run changes nothing";

  auto done = plan;
  done.dry_run = false;
  EXPECT_EQ(must(replay(episode)), done);
  const pb::ReplayEnrichmentResponse nothing_more{.rewound_to = kPending, .dry_run = true};
  EXPECT_EQ(must(replay(episode)), nothing_more);
}

TEST_F(ReplayMethods, GivesAFailedTurnAnotherChance) {
  const std::string episode = add(kFailed, current);
  EXPECT_EQ(must(replay(episode)),
            (pb::ReplayEnrichmentResponse{.rewound_to = kPending, .dry_run = false}));
}

TEST_F(ReplayMethods, EndsAFailedTurnThatWasDeleted) {
  const std::string episode = add(kFailed, current, kInvalidated);
  EXPECT_EQ(must(replay(episode)), (pb::ReplayEnrichmentResponse{.rewound_to = kEnriched}));
  EXPECT_TRUE(must(replay(episode)).dry_run) << "nothing is left to do";
}

TEST_F(ReplayMethods, KnowsOnlyTurns) {
  EXPECT_EQ(error_text(replay("0c186322")), "INVALID_ARGUMENT: episode_uuid is not a valid uuid");
  const std::string unknown = "0c186322-07e0-f417-d9af-59544929c959";
  EXPECT_EQ(error_text(replay(unknown)), "NOT_FOUND: no episode " + unknown);
}

}  // namespace
}  // namespace kelbrant::service
