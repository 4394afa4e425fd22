#include "enrich/memory_ops.h"

#include <limits>

#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::enrich {
namespace {

using storage::numbered_uuid;

struct RecordingSink : MemoryOpSink {
  void record(MemoryOpTransition transition) override { all.push_back(std::move(transition)); }
  std::vector<MemoryOpTransition> all;
};

class MemoryOpRegistryTest : public testing::Test {
 protected:
  void begin(uint64_t number, int32_t state, int64_t now_us) {
    registry.begin({.op_id = numbered_uuid(number), .group_id = "g", .state = state}, now_us);
  }

  const std::shared_ptr<RecordingSink> sink = std::make_shared<RecordingSink>();
  MemoryOpRegistry registry{sink};
};

TEST_F(MemoryOpRegistryTest, KeepsTheAgeOfAnOperationThatGoesOn) {
  begin(1, 0, 10);
  begin(1, 1, 20);
  const MemoryOp op = registry.snapshot().at(0);
  EXPECT_EQ(std::tuple(op.created_us, op.updated_us, op.state, op.prev_state),
            std::tuple(10, 20, 1, 0));
}

TEST_F(MemoryOpRegistryTest, TellsItsSinkWhatAnOperationHasWaitedFor) {
  registry.record(numbered_uuid(1), {.to_state = 1}, 5);
  EXPECT_TRUE(sink->all.empty());

  begin(1, 0, 10);
  registry.block(numbered_uuid(1), blocked_on_llm("extractor"));
  registry.record(numbered_uuid(1), {.to_state = 0, .attempt = 1, .detail = "no answer"}, 15);
  EXPECT_EQ(registry.snapshot().at(0).error, "no answer");
  registry.record(numbered_uuid(1), {.to_state = 1, .ok = true, .detail = "committed"}, 12);
  EXPECT_EQ(registry.snapshot().at(0).error, "");
  registry.record(numbered_uuid(1), {.to_state = 11, .terminal = true},
                  std::numeric_limits<int64_t>::min());
  EXPECT_TRUE(registry.snapshot().empty());

  ASSERT_EQ(sink->all.size(), 3u);
  EXPECT_EQ(sink->all[0].blocked_on.role, "extractor");
  EXPECT_EQ(sink->all[0].dur_us, 5);
  EXPECT_EQ(sink->all[1].blocked_on.kind, pb::MemoryOpBlockedKind::kNone);
  EXPECT_EQ(sink->all[1].dur_us, -3);
  EXPECT_EQ(sink->all[2].from_state, 1);
  EXPECT_EQ(sink->all[2].dur_us, std::numeric_limits<int64_t>::min());
}

TEST_F(MemoryOpRegistryTest, OrdersOperationsByTheirAgeAndThenTheirIds) {
  begin(3, 2, 10);
  begin(2, 2, 10);
  begin(1, 2, 11);
  begin(9, 4, 5);
  std::vector<graph::Uuid16> ids;
  for (const MemoryOp& op : registry.snapshot()) ids.push_back(op.op_id);
  EXPECT_EQ(ids,
            (std::vector{numbered_uuid(9), numbered_uuid(2), numbered_uuid(3), numbered_uuid(1)}));
  const auto in_state_2 = [](const MemoryOp& op) { return op.state == 2; };
  EXPECT_EQ(registry.snapshot(in_state_2, 1).at(0).op_id, numbered_uuid(2));
  EXPECT_EQ(registry.snapshot(in_state_2).size(), 3);
  EXPECT_EQ(registry.counts_by_state(), (std::map<int32_t, uint64_t>{{2, 3}, {4, 1}}));
  EXPECT_EQ(registry.oldest_by_state().at(2), std::pair(numbered_uuid(2), int64_t{10}));
}

}  // namespace
}  // namespace kelbrant::enrich
