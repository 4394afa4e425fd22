#include "dream/working_memory.h"

#include <limits>

#include "graph/episode.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::dream {
namespace {

using graph::Cf;
using graph::Uuid16;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int64_t kNow = 10 * kAttentionHalfLifeUs;

class WorkingMemory : public graph::ShardTest {
 protected:
  void add_turn(uint64_t seq, int64_t last_touch_us, float attention0 = 1) const {
    put_record(Cf::kSessionBuffer, graph::keys::session_msg_key(kShard, kSession, seq),
               pb::SessionMessage{.content = std::to_string(seq),
                                  .attention0 = attention0,
                                  .last_touch_us = last_touch_us});
  }

  std::vector<WorkingTurn> view(float min_attention = 0) const {
    const auto keep_all = [](size_t) { return true; };
    return must(in_txn(working_memory_view, kSession, kNow, min_attention, keep_all));
  }

  std::vector<uint64_t> seqs(float min_attention = 0) const {
    std::vector<uint64_t> seqs;
    for (const WorkingTurn& turn : view(min_attention)) seqs.push_back(turn.seq);
    return seqs;
  }

  static constexpr Uuid16 kSession{{1, 2, 3}};
};

TEST_F(WorkingMemory, AttentionHalvesEveryFiveMinutes) {
  EXPECT_THAT(view(), IsEmpty());
  add_turn(0, kNow - 2 * kAttentionHalfLifeUs);
  add_turn(1, kNow);
  add_turn(2, kNow + 5);  // a clock was set back
  add_turn(3, kNow, 0.5);
  add_turn(4, kNow, -1);
  add_turn(5, kNow, std::numeric_limits<float>::quiet_NaN());
  EXPECT_THAT(seqs(), ElementsAre(2, 1, 3, 0));
  EXPECT_THAT(seqs(0.5), ElementsAre(2, 1, 3));
  EXPECT_THAT(seqs(2), IsEmpty());
  EXPECT_EQ(view().back().attention, 0.25);
  EXPECT_EQ(view().back().message.content, "0");
}

TEST_F(WorkingMemory, SixtyFourTurnsHaveRoom) {
  // An old turn with much attention is still found where a few newer ones lie before it.
  for (uint64_t seq = 0; seq < 200; ++seq) add_turn(seq, kNow, seq == 100 ? 2 : 1);
  const std::vector<uint64_t> kept = seqs();
  ASSERT_EQ(kept.size(), 64);
  EXPECT_EQ(kept.front(), 100);
  EXPECT_EQ(kept[1], 199);
  EXPECT_EQ(kept.back(), 137);
}

TEST_F(WorkingMemory, MessagesWithoutRoomAreLeftOut) {
  for (uint64_t seq = 8; seq < 12; ++seq) add_turn(seq, kNow);
  size_t size = 0;
  const auto may_keep = [&](size_t bytes) { return (size += bytes) <= 4; };
  std::string kept;
  for (const auto& turn : must(in_txn(working_memory_view, kSession, kNow, 0, may_keep))) {
    kept += turn.message.content + ';';
  }
  EXPECT_EQ(kept, "11;10;;;");
  EXPECT_EQ(size, 6);
}

TEST_F(WorkingMemory, WhatIsInMindAtTheEndIsPromoted) {
  add_turn(0, kNow, 9);
  add_turn(1, kNow - 2 * kAttentionHalfLifeUs);
  add_turn(2, kNow, 0);
  const graph::GroupDigest group = storage::group_digest("g");
  StatsBuffer stats;
  EXPECT_EQ(promote_session(kSession, "g", view(), stats), 2);
  EXPECT_EQ(must(stats.flush_promotions(*store, kShard, group)), 2);
  EXPECT_EQ(must(stats.flush_promotions(*store, kShard, group)), 0);

  const auto promotion = [&](uint64_t seq) {
    const Uuid16 episode =
        graph::episode_uuid_from_parts(kSession, seq, {}, 0, "g", "", std::to_string(seq));
    const auto stored = must(in_txn(graph::get_stats, group, episode));
    return stored ? stored->importance_promotion : 0;
  };
  EXPECT_EQ(promotion(0), 0.15f);
  EXPECT_EQ(promotion(1), 0.025f);
  EXPECT_EQ(promotion(2), 0);
}

}  // namespace
}  // namespace kelbrant::dream
