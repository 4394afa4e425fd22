// Two processes follow one sequence of batches, and one of them is killed again and again.

#include <chrono>
#include <thread>

#include "base/random.h"
#include "base/testing/child_process.h"
#include "base/testing/scoped_env.h"
#include "exec/replica/embedded_node.h"
#include "exec/replica/testing/commands.h"
#include "graph/apply/testing/derived_rows_check.h"
#include "graph/apply/testing/random_batches.h"
#include "storage/testing/test_store.h"
#include "wire/codec.h"

namespace kelbrant::exec {
namespace {

using storage::Cf;

constexpr uint64_t kBatches = 1000;

// Small buffers make the store flush and merge meanwhile.
std::shared_ptr<storage::Store> open_shard(const std::string& dir) {
  storage::StoreOptions options = storage::test_store_options();
  options.write_buffer_bytes = 256 << 10;
  return must(storage::Store::open(dir + "/data", options));
}

std::string outcome(const Result<graph::ApplyReply>& reply) {
  if (reply) return std::to_string(reply->effects_applied);
  if (reply.error().code() != Error::kRejected) fatal(reply.error().message());
  return reply.error().message();
}

CHILD_MAIN(apply_random_batches) {
  const uint64_t seed = std::stoull(args[1]);
  const auto node = must(EmbeddedRaftNode::open_single_voter(
      open_shard(args[0]), args[0] + "/raft", kTestShard, std::make_shared<graph::StateMachine>()));
  for (uint64_t number = std::stoull(args[2]); number < kBatches; ++number) {
    report_line(outcome(apply(*node->group(), graph::random_batch(seed, number, kTestShard))));
    if (number % 200 == 199) must(node->group()->compact());
  }
}

// All replicated rows, without the log positions in them.
storage::ShardRows comparable_rows(const storage::Store& store) {
  storage::ShardRows rows = storage::replicated_rows(store, kTestShard);
  for (const auto tag : {storage::MetaTag::kAppliedIndex, storage::MetaTag::kAppliedLogId}) {
    rows.erase({Cf::kSMeta, storage::keys::meta_key(kTestShard, tag).to_bytes()});
  }
  const storage::Key receipts = storage::Key::of(kTestShard, storage::MetaTag::kPackCleanupReceipt);
  for (auto& [place, value] : rows) {
    const auto& [family, key] = place;
    if (family == Cf::kSDedup) {
      auto reply = must(wire::decode<pb::DedupEntry>(value));
      reply.applied_index = 0;
      value = wire::encode(reply);
    }
    const bool is_receipt = family == Cf::kSMeta && key.starts_with(receipts.view());
    if (is_receipt || family == Cf::kContextManifest) value.erase(0, sizeof(uint64_t));
  }
  return rows;
}

TEST(StateMachineCrash, AReplicaKilledAgainAndAgainEndsWithTheSameRows) {
  // A kill takes nothing that was written, synced or not.
  const ScopedEnv no_fsync("KELBRANT_UNSAFE_NO_FSYNC", "1");
  const uint64_t seed = test_seed();
  Random random(seed);
  const TempDir steady_dir;
  const TempDir killed_dir;
  ChildProcess steady =
      ChildProcess::call("apply_random_batches", {steady_dir.path(), std::to_string(seed), "0"});

  std::vector<std::string> outcomes;
  int kills = 0;
  while (outcomes.size() < kBatches) {
    ChildProcess killed = ChildProcess::call(
        "apply_random_batches",
        {killed_dir.path(), std::to_string(seed), std::to_string(outcomes.size())});
    // Some die while they start.
    for (auto n = random.below(120); n > 0 && outcomes.size() < kBatches; --n) {
      const auto line = killed.read_line();
      ASSERT_TRUE(line) << "after " << outcomes.size() << " batches";
      outcomes.push_back(*line);
    }
    std::this_thread::sleep_for(std::chrono::microseconds(random.below(20'000)));
    const int status = killed.kill();
    while (const auto line = killed.read_line()) outcomes.push_back(*line);
    ASSERT_TRUE(status == 137 || (status == 0 && outcomes.size() == kBatches)) << status;
    ++kills;
  }
  EXPECT_GT(kills, 5);

  for (uint64_t number = 0; number < kBatches; ++number) {
    ASSERT_EQ(steady.read_line(), outcomes[number]) << number;
  }
  EXPECT_EQ(steady.wait(), 0);

  const auto survivor = open_shard(killed_dir.path());
  EXPECT_EQ(comparable_rows(*survivor), comparable_rows(*open_shard(steady_dir.path())));
  EXPECT_THAT(graph::wrong_derived_rows(*survivor, kTestShard), testing::IsEmpty());
}

}  // namespace
}  // namespace kelbrant::exec
