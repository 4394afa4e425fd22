#include "graph/dedup.h"

#include <limits>

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using Dedup = ShardTest;

constexpr int64_t kDayUs = 86'400'000'000;
constexpr ApplyReply kReply{42, 3};

TEST_F(Dedup, AReplyIsGoodForADayOfBatchTime) {
  EXPECT_EQ(must(in_txn(dedup::check, "request", 0)), std::nullopt);
  ASSERT_OK(in_txn(dedup::record, "request", kReply, -5, std::nullopt));
  EXPECT_EQ(must(in_txn(dedup::check, "request", -5 + kDayUs - 1)), kReply);
  EXPECT_EQ(must(in_txn(dedup::check, "request", -5 + kDayUs)), std::nullopt);
  EXPECT_EQ(must(in_txn(dedup::check, "reques", 0)), std::nullopt);

  const pb::RequestRecord request{.group_id = "g1", .answer = "done"};
  constexpr int64_t kEndOfTime = std::numeric_limits<int64_t>::max();
  ASSERT_OK(in_txn(dedup::record, "request", kReply, kEndOfTime - 1, request));
  EXPECT_EQ(store.get(Cf::kSDedup, keys::dedup_key(kShard, "request")),
            wire::encode(pb::DedupEntry{42, 3, kEndOfTime, request}));
}

TEST_F(Dedup, APurgeTakesOnlyTheRowsItNames) {
  for (const char* id : {"a", "b"}) ASSERT_OK(in_txn(dedup::record, id, kReply, 0, std::nullopt));
  ASSERT_OK(in_txn(dedup::purge, std::vector<Bytes>{"unknown", "a"}));
  EXPECT_EQ(must(in_txn(dedup::check, "a", 0)), std::nullopt);
  EXPECT_EQ(must(in_txn(dedup::check, "b", 0)), kReply);
}

TEST_F(Dedup, AnUndecodableRowIsNoMiss) {
  store.put(Cf::kSDedup, keys::dedup_key(kShard, "request"), kUndecodable);
  EXPECT_EQ(error_code(in_txn(dedup::check, "request", 0)), Error::kDamaged);
}

}  // namespace
}  // namespace kelbrant::graph
