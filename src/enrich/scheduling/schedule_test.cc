#include "enrich/scheduling/schedule.h"

#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "storage/testing/samples.h"

namespace kelbrant::enrich {
namespace {

TEST(ScheduleTest, HasTwoNamesForEachKind) {
  const BatchSchedule batch{.max_age_us = 2'500'999};
  EXPECT_EQ(Schedule::parse("", batch), Schedule());
  EXPECT_EQ(Schedule::parse("streaming", batch), Schedule());
  EXPECT_EQ(Schedule::parse(" Batch ", batch), Schedule(batch));
  EXPECT_EQ(Schedule::parse("deferred", batch), Schedule(batch));
  EXPECT_EQ(Schedule::parse("Eventual", batch).error(),
            R"(unknown enrichment schedule "eventual" — expected "stream" or "batch")");
  EXPECT_THAT(Schedule(batch).describe(), testing::HasSubstr("default 2500 ms"));
}

TEST(ScheduleTest, WaitsNoLongerWhenTheClockIsSetBack) {
  WaitClock waits;
  EXPECT_EQ(waits.observe({}, 1000), 0);
  EXPECT_EQ(waits.observe({}, 10), 0);
  EXPECT_EQ(waits.observe({}, 30), 20);
}

TEST(ScheduleTest, FollowsTheVariables) {
  const ScopedEnv schedule("KELBRANT_ENRICH_SCHEDULE", "batch");
  const ScopedEnv age("KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", " 2500 ");
  const ScopedEnv lanes("KELBRANT_ENRICH_LANES", " 3");
  const ScopedEnv cap("KELBRANT_ENRICH_GROUP_LANE_CAP", "4");
  const ScopedEnv size("KELBRANT_ENRICH_BATCH_SIZE", "64");
  const ScopedEnv folded("KELBRANT_ENRICH_FOLDED_LEASE", "TRUE");
  const EnrichSettings settings = *EnrichSettings::from_environment();
  EXPECT_EQ(settings.schedule,
            Schedule(BatchSchedule{.flush_batch_size = 64, .max_age_us = 2'500'000}));
  EXPECT_EQ(settings.max_lanes, 3u);
  EXPECT_EQ(settings.group_lane_cap, 4u);
  EXPECT_EQ(settings.batch_size, 64u);
  EXPECT_TRUE(settings.folded_lease);
}

}  // namespace
}  // namespace kelbrant::enrich
