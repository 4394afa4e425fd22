// The time that a phrase such as "yesterday", "3 weeks ago" or "march 2024" names.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace kelbrant {

// In epoch microseconds.
struct EventTime {
  // A phrase relative to the reference, such as "yesterday", keeps the reference's time of day. For
  // a date, weekday, month or year this is its beginning.
  int64_t at_us = 0;
  // The end of the day, week, month or year that the phrase names. For "now", and what is minutes
  // or hours away, this is `at_us`.
  int64_t last_us = 0;

  bool operator==(const EventTime&) const = default;
};

// Nothing unless the whole phrase is one that is known, in any case, and the time exists. Dates are
// those of UTC. With the reference 2024-02-10T09:30:00Z:
//
//   now, today, tomorrow     yesterday is 2024-02-09T09:30:00Z
//   3 days ago, in a month   with up to nine digits, or "a" to "twelve"; from minutes to years
//   last week, next friday   a week, month or year away, to the end of that one (weeks: Sunday);
//                            the nearest such day before or after today
//   2023, 2024-03, 2024-03-01, march 2024, 1 march 2024, march 1, 2024
//                            also after "in" or "on"
//   2024-03-01T10:00:00Z     as of RFC 3339
std::optional<EventTime> resolve_event_time(std::string_view phrase, int64_t reference_us);

}  // namespace kelbrant
