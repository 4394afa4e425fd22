#include "graph/apply/testing/random_batches.h"

#include <memory>

#include "graph/apply/batch.h"
#include "graph/apply/testing/derived_rows_check.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using testing::IsEmpty;

// These stop the shard on every replica, and again at each restart.
bool is_fatal(GraphError::Kind kind) {
  using enum GraphError::Kind;
  return kind == kStorage || kind == kVesk || kind == kDecode || kind == kMalformed ||
         kind == kUpgradeRequired;
}

TEST(RandomBatches, LeaveTheSameSoundRowsWhateverAReplicaRemembers) {
  const uint64_t seed = test_seed();
  constexpr uint32_t kShard = 3;
  const storage::TestStore store;
  const storage::TestStore other;
  StateMachine machine;
  uint64_t applied = 0;
  constexpr uint64_t kBatches = 2000;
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
      ASSERT_FALSE(is_fatal(reply.error().kind())) << number << ": " << reply.error().message();
    }
    if (number % 200 == 0) {
      ASSERT_THAT(wrong_derived_rows(*store, kShard), IsEmpty()) << number;
    }
  }
  EXPECT_THAT(wrong_derived_rows(*store, kShard), IsEmpty());
  EXPECT_EQ(storage::shard_rows(*store, kShard), storage::shard_rows(*other, kShard));
  EXPECT_GT(applied, kBatches / 2);
}

}  // namespace
}  // namespace kelbrant::graph
