#include "base/text/event_time.h"

#include <string>

#include <gtest/gtest.h>

namespace kelbrant {
namespace {

constexpr int64_t kReference = 1'707'557'400'000'000;  // Saturday, 2024-02-10T09:30:00Z

int64_t us(const std::string& timestamp) { return resolve_event_time(timestamp, 0)->at_us; }

TEST(EventTime, KnowsTimestamps) {
  EXPECT_EQ(us("1970-01-01T00:00:00Z"), 0);
  EXPECT_EQ(us("2024-02-10T09:30:00Z"), kReference);
  EXPECT_EQ(us("2024-02-10T11:00:00.250+01:30"), kReference + 250'000);
  EXPECT_EQ(us("2024-02-10t01:30:00-08:00"), kReference);
}

TEST(EventTime, CountsFromTheReference) {
  struct {
    const char* phrase;
    const char* at;
    const char* end = nullptr;  // of a whole period
  } cases[] = {
      {"now", "2024-02-10T09:30:00Z"},
      {"Today", "2024-02-10T09:30:00Z", "2024-02-11T00:00:00Z"},
      {"yesterday", "2024-02-09T09:30:00Z", "2024-02-10T00:00:00Z"},
      {"tomorrow", "2024-02-11T09:30:00Z", "2024-02-12T00:00:00Z"},
      {"90 minutes ago", "2024-02-10T08:00:00Z"},
      {"in an hour", "2024-02-10T10:30:00Z"},
      {"a week ago", "2024-02-03T09:30:00Z", "2024-02-04"},
      {"in twelve days", "2024-02-22T09:30:00Z", "2024-02-23"},
      {"a month ago", "2024-01-10T09:30:00Z", "2024-01-11"},
      {"last year", "2023-02-10T09:30:00Z", "2024-01-01"},
      {"next month", "2024-03-10T09:30:00Z", "2024-04-01"},
      {"last week", "2024-02-03T09:30:00Z", "2024-02-05"},
      {"last saturday", "2024-02-03", "2024-02-04"},
      {"next saturday", "2024-02-17", "2024-02-18"},
      {"last friday", "2024-02-09", "2024-02-10"},
      {"next sunday", "2024-02-11", "2024-02-12"},
  };
  for (const auto& [phrase, at, end] : cases) {
    const auto time = resolve_event_time(phrase, kReference);
    ASSERT_TRUE(time) << phrase;
    EXPECT_EQ(*time, (EventTime{us(at), end ? us(end) - 1 : us(at)})) << phrase;
  }
  EXPECT_EQ(resolve_event_time("next month", us("2024-01-31T08:00:00Z"))->at_us,
            us("2024-02-29T08:00:00Z"));
  EXPECT_EQ(resolve_event_time("a year ago", us("2024-02-29T08:00:00Z"))->at_us,
            us("2023-02-28T08:00:00Z"));
}

TEST(EventTime, NamesWholePeriods) {
  struct {
    const char* phrase;
    const char* first;
    const char* end;
  } cases[] = {
      {"2023", "2023-01-01", "2024-01-01"},
      {"in 2023", "2023-01-01", "2024-01-01"},
      {"2024-12", "2024-12-01", "2025-01-01"},
      {"on 2024-02-29", "2024-02-29", "2024-03-01"},
      {"in March 2024", "2024-03-01", "2024-04-01"},
      {"1 march 2024", "2024-03-01", "2024-03-02"},
      {"on March 1, 2024", "2024-03-01", "2024-03-02"},
  };
  for (const auto& [phrase, first, end] : cases) {
    const auto time = resolve_event_time(phrase, kReference);
    ASSERT_TRUE(time) << phrase;
    EXPECT_EQ(*time, (EventTime{us(first), us(end) - 1})) << phrase;
  }
}

// Searches pass any words of a query, most of which name no time.
TEST(EventTime, KnowsNothingElse) {
  for (const char* phrase : {"",
                             "in",
                             "march",
                             "in march",
                             "last",
                             "ago",
                             "monday",
                             "2023-02-29",
                             "2024-13",
                             "31 april 2024",
                             "march 2024 budget",
                             "budget 2024",
                             "-3 days ago",
                             "in 999999999 years",
                             "999999999 weeks ago",
                             "999999999 hours ago",
                             "2024-02-10T24:00:00Z",
                             "2024-02-10T09:30:00",
                             "2024-02-10T09:30:00+1",
                             "2024-02-10T09:30:00.Z",
                             "+123",
                             "-123",
                             "in -123",
                             "20 24"}) {
    EXPECT_FALSE(resolve_event_time(phrase, kReference)) << phrase;
  }
  for (const int64_t reference : {INT64_MIN, INT64_MAX}) {
    EXPECT_FALSE(resolve_event_time("a year ago", reference));
    EXPECT_FALSE(resolve_event_time("tomorrow", reference));
    EXPECT_TRUE(resolve_event_time("2023", reference));
  }
}

}  // namespace
}  // namespace kelbrant
