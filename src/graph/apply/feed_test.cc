#include "graph/apply/feed.h"

#include <map>

#include "graph/apply/testing/apply_fixture.h"

namespace kelbrant::graph {
namespace {

constexpr Cf kFollowed[] = {Cf::kTPost, Cf::kGNode, Cf::kGEdge};

// Keeps a copy of the rows by following the feed.
class Copy final : public FeedFollower {
 public:
  void on_commit(uint64_t, std::span<const RowChange> changes) override {
    for (const RowChange& change : changes) {
      const std::pair<Cf, Bytes> row(change.family, change.key);
      rows.erase(row);
      if (change.value) rows.emplace(row, *change.value);
    }
  }
  void on_replaced() override { ++replaced; }

  storage::ShardRows rows;
  int replaced = 0;
};

class FeedTest : public ApplyTest {
 protected:
  storage::ShardRows followed_rows() const {
    storage::ShardRows rows = storage::shard_rows(store, kShard);
    std::erase_if(
        rows, [](const auto& row) { return std::ranges::count(kFollowed, row.first.first) == 0; });
    return rows;
  }
};

TEST_F(FeedTest, TellsEveryRowThatABatchHasChanged) {
  const auto copy = std::make_shared<Copy>();
  log.machine().feed().follow(kFollowed, copy);

  ASSERT_OK(apply({put_entity(kAda, "Ada Lovelace"), put_entity(kBob, "Bob"),
                   pb::Effect::put_edge(edge(filled_uuid(0xe1), kAda, kBob))}));
  EXPECT_EQ(copy->rows, followed_rows());
  ASSERT_OK(apply({put_entity(kAda, "Ada King")}));
  EXPECT_EQ(copy->rows, followed_rows());
  ASSERT_TRUE(
      copy->rows.contains({Cf::kTPost, keys::post_key(kShard, 1, "king", kAda).to_bytes()}));

  // Followers are told nothing of a batch that is refused.
  EXPECT_FALSE(apply({put_entity(kAda, "Eve"), {}}));
  EXPECT_EQ(copy->rows, followed_rows());

  ASSERT_OK(apply({pb::Effect::delete_node({.uuid = kAda.to_bytes(), .detach = true}),
                   pb::Effect::delete_node({.uuid = kBob.to_bytes()})}));
  EXPECT_EQ(copy->rows, followed_rows());
  EXPECT_TRUE(copy->rows.empty());

  EXPECT_EQ(copy->replaced, 0);
  log.machine().feed().tell_replaced();
  EXPECT_EQ(copy->replaced, 1);
}

}  // namespace
}  // namespace kelbrant::graph
