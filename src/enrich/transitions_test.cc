#include "enrich/transitions.h"

#include <limits>

#include "base/testing/test.h"
#include "base/text/hex.h"
#include "enrich/replay.h"
#include "storage/testing/samples.h"

namespace kelbrant::enrich {
namespace {

using enum pb::EnrichState;

const Uuid16 kEpisode = storage::filled_uuid(0xab);

pb::EnrichCheckpoint checkpoint_in(pb::EnrichState state) {
  return {.state = state,
          .stage = static_cast<uint32_t>(state),
          .stage_output_blob = "{}",
          .attempt = 2,
          .lease = pb::Lease{.worker_node = "7", .expires_at_us = 9},
          .session_uuid = Bytes(16, 's'),
          .seq = 3,
          .group_id = "g",
          .stage_prompt_versions = {{2, "v1"}},
          .replay_generation = 4};
}

TEST(TransitionsTest, AnAdvanceClearsTheClaimAndTheAttempts) {
  const auto read = checkpoint_in(kEntitiesExtracted);
  pb::EffectsBatch batch;
  advance_episode(batch, {kEpisode, read}, kEntitiesResolved, "out");

  auto expected = read;
  expected.state = kEntitiesResolved;
  expected.stage = 3;
  expected.stage_output_blob = "out";
  expected.attempt = 0;
  expected.lease.reset();
  EXPECT_EQ(batch, (pb::EffectsBatch{
                       .request_id = stage_request_id(kEpisode, kEntitiesResolved, 4),
                       .effects = {put_checkpoint({kEpisode, expected}, kEntitiesExtracted)}}));
}

TEST(TransitionsTest, AReplayedAdvanceIsAnotherRequest) {
  const std::string episode = to_hex(kEpisode.view());
  EXPECT_EQ(to_hex(stage_request_id(kEpisode, kInvalidated, 0)), "656e" + episode + "07");
  EXPECT_EQ(to_hex(stage_request_id(kEpisode, kInvalidated, 1)), "656e" + episode + "0700000001");
}

TEST(TransitionsTest, ARetryWaitsLongerEachTimeAndNeverOverflows) {
  constexpr int64_t kMax = std::numeric_limits<int64_t>::max();
  struct Case {
    uint32_t attempt;
    int64_t now;
    int64_t expires;
  };
  for (const auto& [attempt, now, expires] :
       {Case{1, 100, 1'000'100}, Case{4, 100, 8'000'100}, Case{6, 0, 32'000'000},
        Case{7, 0, 60'000'000}, Case{1000, 0, 60'000'000}, Case{1, kMax - 5, kMax}}) {
    const Episode read{kEpisode, checkpoint_in(kPending)};
    const pb::Effect effect = park_episode(read, attempt, "n", now);
    const pb::EnrichCheckpoint& parked = *effect.op.put_enrichment()->checkpoint;
    EXPECT_EQ(parked.state, kPending);
    EXPECT_EQ(parked.attempt, attempt);
    EXPECT_EQ(parked.lease, (pb::Lease{.worker_node = "n", .expires_at_us = expires}));
  }
}

TEST(TransitionsTest, AFailureKeepsItsReason) {
  const pb::Effect effect =
      give_up_episode({kEpisode, checkpoint_in(kFactsDeduped)}, kTemporalExtracted, "why");
  const pb::EnrichCheckpoint& failed = *effect.op.put_enrichment()->checkpoint;
  EXPECT_EQ(failed.state, kFailed);
  EXPECT_EQ(failed.stage, 6u);
  EXPECT_EQ(failed.stage_output_blob, "why");
  EXPECT_EQ(failed.attempt, 5u);
  EXPECT_FALSE(failed.lease);
  EXPECT_EQ(failed.replay_generation, 4u);
  EXPECT_EQ(effect.op.put_enrichment()->expect_state, kFactsDeduped);
}

TEST(ReplayTest, RewindsAsFarAsItMust) {
  struct Case {
    pb::EnrichState state;
    std::vector<uint32_t> outdated;
    std::optional<Rewind> rewind;
  };
  for (const auto& [state, outdated, rewind] : {
           Case{kEnriched, {}, std::nullopt},
           Case{kEnriched, {4}, Rewind{kPending, false}},
           Case{kCommitted, {5, 6}, Rewind{kPending, false}},
           Case{kEntitiesExtracted, {5}, Rewind{kEntitiesExtracted, true}},
           Case{kFactsExtracted, {5}, Rewind{kFactsExtracted, true}},
           Case{kFactsDeduped, {5}, Rewind{kPending, false}},
           Case{kFailed, {}, Rewind{kPending, false}},
           Case{kPending, {2}, Rewind{kPending, true}},
           Case{kPending, {12}, std::nullopt},
       }) {
    EXPECT_EQ(effective_rewind(state, outdated), rewind) << static_cast<uint32_t>(state);
  }
}

TEST(ReplayTest, ARewindStampsWhatWillRunAgain) {
  const StageVersions current{{2, "v2"}, {4, "v1"}};
  auto read = checkpoint_in(kEnriched);
  EXPECT_EQ(outdated_stages(read.stage_prompt_versions, current), (std::vector<uint32_t>{2, 4}));

  const auto rewind = [&](const Rewind& how) {
    pb::EffectsBatch batch;
    rewind_episode(batch, {kEpisode, read}, how, current);
    return batch;
  };
  const pb::EffectsBatch batch = rewind({kPending, false});
  EXPECT_EQ(to_hex(batch.request_id), "7270" + to_hex(kEpisode.view()) + "0000000005");
  const pb::PutEnrichment& put = *batch.effects.at(0).op.put_enrichment();
  EXPECT_FALSE(put.expect_state);
  const pb::EnrichCheckpoint& rewound = *put.checkpoint;
  EXPECT_EQ(rewound.replay_generation, 5u);
  EXPECT_EQ(rewound.stage_output_blob, "");
  EXPECT_EQ(outdated_stages(rewound.stage_prompt_versions, current), std::vector<uint32_t>());

  const pb::EffectsBatch kept = rewind({kEnriched, true});
  EXPECT_EQ(kept.effects.at(0).op.put_enrichment()->checkpoint->stage_output_blob, "{}");
}

}  // namespace
}  // namespace kelbrant::enrich
