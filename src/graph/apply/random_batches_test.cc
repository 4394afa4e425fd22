#include "graph/apply/testing/random_batches.h"

#include <memory>

#include "graph/apply/batch.h"
#include "graph/apply/testing/derived_rows_check.h"
#include "graph/queues/pending.h"
#include "graph/testing/shard_fixture.h"
#include "storage/testing/shard_image.h"

namespace kelbrant::graph {
namespace {

using testing::IsEmpty;

TEST(RandomBatches, LeaveTheSameSoundRowsOnEveryReplica) {
  const uint64_t seed = test_seed();
  constexpr uint32_t kShard = 3;
  constexpr uint64_t kBatches = 2000;
  const storage::TestStore store;
  StateMachine machine;
  // This replica has other counters, and is sometimes set up anew.
  const storage::TestStore other;
  const GroupDigest group = storage::group_digest("a");
  uint64_t applied = 0;
  for (uint64_t number = 0; number < kBatches; ++number) {
    const pb::EffectsBatch batch = random_batch(seed, number, kShard);
    const AppliedMarker marker = AppliedMarker::of_entry(number + 1, 1);
    const auto reply = machine.apply_committed(*store, kShard, marker, batch);
    const auto reply_elsewhere =
        std::make_unique<StateMachine>()->apply_committed(*other, kShard, marker, batch);
    ASSERT_EQ(error_text(reply), error_text(reply_elsewhere)) << number;
    if (reply) {
      ++applied;
    } else {
      // Anything else stops the shard on every replica, and again at each restart.
      ASSERT_TRUE(is_fault_of_batch(reply.error().code())) << number << ": " << error_text(reply);
    }
    other.put(Cf::kStats, keys::stats_key(kShard, group, storage::numbered_uuid(number % 12)),
              "seen");
    if (number % 200 != 199) continue;

    ASSERT_THAT(wrong_derived_rows(*store, kShard), IsEmpty()) << number;
    ASSERT_EQ(storage::replicated_rows(*store, kShard), storage::replicated_rows(*other, kShard));
    if (number % 600 == 599) {
      must(storage::import_shard(*other, kShard, must(storage::export_shard(*store, kShard))));
      must(rebuild_pending(*other, kShard));
    }
  }
  EXPECT_GT(applied, kBatches / 4);
}

}  // namespace
}  // namespace kelbrant::graph
