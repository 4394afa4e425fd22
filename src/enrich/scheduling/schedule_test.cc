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

TEST(ScheduleTest, RefusesFlushSettingsThatCannotBeRead) {
  const struct {
    const char *name, *value, *error;
  } cases[] = {
      {"KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", "-1", "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS must be >= 0"},
      {"KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", "1h",
       "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS=\"1h\" is not an integer: invalid digit found in string"},
      {"KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES", "+",
       "KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES=\"+\" is not a non-negative integer: cannot parse "
       "integer from empty string"},
      {"KELBRANT_ENRICH_FLUSH_BATCH_SIZE", "-1",
       "KELBRANT_ENRICH_FLUSH_BATCH_SIZE=\"-1\" is not a non-negative integer: invalid digit found "
       "in string"},
      {"KELBRANT_ENRICH_FLUSH_BATCH_SIZE", "99999999999999999999",
       "KELBRANT_ENRICH_FLUSH_BATCH_SIZE=\"99999999999999999999\" is not a non-negative integer: "
       "number too large to fit in target type"},
      {"KELBRANT_ENRICH_SCHEDULE", "eventual",
       R"(unknown enrichment schedule "eventual" — expected "stream" or "batch")"},
  };
  for (const auto& [name, value, error] : cases) {
    const ScopedEnv variable(name, value);
    const auto settings = EnrichSettings::from_environment();
    ASSERT_FALSE(settings);
    EXPECT_EQ(settings.error(), error);
  }
}

TEST(ScheduleTest, FollowsTheVariables) {
  const ScopedEnv schedule("KELBRANT_ENRICH_SCHEDULE", "batch");
  const ScopedEnv age("KELBRANT_ENRICH_FLUSH_MAX_AGE_MS", " 2500 ");
  const ScopedEnv lanes("KELBRANT_ENRICH_LANES", "0");
  const ScopedEnv cap("KELBRANT_ENRICH_GROUP_LANE_CAP", "4");
  const ScopedEnv size("KELBRANT_ENRICH_BATCH_SIZE", "64");
  const ScopedEnv prefix("KELBRANT_ENRICH_GROUP_PREFIX", " team ");
  const ScopedEnv folded("KELBRANT_ENRICH_FOLDED_LEASE", "TRUE");
  const EnrichSettings settings = *EnrichSettings::from_environment();
  EXPECT_EQ(settings.schedule,
            Schedule(BatchSchedule{.flush_batch_size = 64, .max_age_us = 2'500'000}));
  EXPECT_EQ(settings.max_lanes, 1u);
  EXPECT_EQ(settings.group_prefix, " team ");
  EXPECT_EQ(settings.group_lane_cap, 4u);
  EXPECT_EQ(settings.batch_size, 64u);
  EXPECT_TRUE(settings.folded_lease);
}

}  // namespace
}  // namespace kelbrant::enrich
