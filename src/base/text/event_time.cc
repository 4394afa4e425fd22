#include "base/text/event_time.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <span>
#include <string>
#include <vector>

#include "base/text/ascii.h"
#include "base/text/text.h"

namespace kelbrant {
namespace {

using std::chrono::days;
using std::chrono::microseconds;
using std::chrono::months;
using std::chrono::sys_days;
using std::chrono::year_month_day;
using Moment = std::chrono::sys_time<microseconds>;
using Words = std::span<const std::string_view>;
using Answer = std::optional<EventTime>;

// The range of years with four digits. Times in it cannot overflow.
constexpr Moment kFirst = sys_days(std::chrono::year(0) / 1 / 1);
constexpr Moment kEnd = sys_days(std::chrono::year(10000) / 1 / 1);

constexpr std::array<std::string_view, 12> kMonths = {
    "january", "february", "march",     "april",   "may",      "june",
    "july",    "august",   "september", "october", "november", "december"};
constexpr std::array<std::string_view, 7> kWeekdays = {"sunday",   "monday", "tuesday", "wednesday",
                                                       "thursday", "friday", "saturday"};
constexpr std::array<std::string_view, 13> kCounts = {"a",    "one",    "two",   "three", "four",
                                                      "five", "six",    "seven", "eight", "nine",
                                                      "ten",  "eleven", "twelve"};

std::optional<int> index_in(std::span<const std::string_view> names, std::string_view word) {
  const auto found = std::ranges::find(names, word);
  if (found == names.end()) return std::nullopt;
  return static_cast<int>(found - names.begin());
}

// Nothing unless the text consists of so many digits.
std::optional<int> number(std::string_view text, size_t min_digits, size_t max_digits) {
  if (text.size() < min_digits || text.size() > max_digits) return std::nullopt;
  int value = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error != std::errc() || end != text.end() || text.front() == '-') return std::nullopt;
  return value;
}

Answer moment(Moment at) {
  if (at < kFirst || at >= kEnd) return std::nullopt;
  const int64_t us = at.time_since_epoch().count();
  return EventTime{us, us};
}

// Lasts for the rest of its day, week, month or year.
Answer with_rest(Answer time, std::string_view unit = "day") {
  if (!time) return std::nullopt;
  const sys_days day = std::chrono::floor<days>(Moment(microseconds(time->at_us)));
  const std::chrono::year year = year_month_day(day).year();
  sys_days last = day;
  if (unit == "week") last += std::chrono::Sunday - std::chrono::weekday(day);
  if (unit == "month") last = year / year_month_day(day).month() / std::chrono::last;
  if (unit == "year") last = year / std::chrono::December / 31;
  time->last_us = Moment(last + days(1)).time_since_epoch().count() - 1;
  return time;
}

Answer period(const year_month_day& first, const year_month_day& end) {
  if (!first.ok()) return std::nullopt;
  const auto us = [](const year_month_day& date) {
    return Moment(sys_days(date)).time_since_epoch().count();
  };
  return EventTime{us(first), us(end) - 1};
}

Answer whole_year(int year) {
  const auto first = std::chrono::year(year) / 1 / 1;
  return period(first, first + std::chrono::years(1));
}

Answer whole_month(int year, int month) {
  const auto first = std::chrono::year(year) / month / 1;
  return first.ok() ? period(first, first + months(1)) : std::nullopt;
}

Answer whole_day(int year, int month, int day) {
  const auto date = std::chrono::year(year) / month / day;
  return date.ok() ? period(date, sys_days(date) + days(1)) : std::nullopt;
}

// By the calendar: a month after January 31 is the last day of February.
Answer months_away(Moment from, int64_t count) {
  const auto day = std::chrono::floor<days>(from);
  year_month_day date = year_month_day(day);
  // Beyond the range of years, where the calendar's small integers would overflow.
  if (std::abs(count) > 12 * 10'000) return std::nullopt;
  date += months(count);
  if (!date.ok()) date = date.year() / date.month() / std::chrono::last;
  return moment(sys_days(date) + (from - day));
}

Answer units_away(Moment from, int64_t count, std::string_view unit) {
  if (unit.ends_with('s')) unit.remove_suffix(1);
  if (unit == "minute") return moment(from + std::chrono::minutes(count));
  if (unit == "hour") return moment(from + std::chrono::hours(count));
  // Beyond the range of years, where the sum would overflow.
  if (std::abs(count) > 10'000 * 366) return std::nullopt;
  if (unit == "day") return with_rest(moment(from + days(count)));
  if (unit == "week") return with_rest(moment(from + days(7 * count)));
  if (unit == "month") return with_rest(months_away(from, count));
  if (unit == "year") return with_rest(months_away(from, 12 * count));
  return std::nullopt;
}

std::optional<int> count_of(std::string_view word) {
  if (word == "an") return 1;
  if (const auto named = index_in(kCounts, word)) return std::max(*named, 1);
  return number(word, 1, 9);
}

Answer last_or_next(Moment from, int direction, std::string_view word) {
  if (word == "week" || word == "month" || word == "year") {
    return with_rest(units_away(from, direction, word), word);
  }
  const auto weekday = index_in(kWeekdays, word);
  if (!weekday) return std::nullopt;
  const auto today = std::chrono::floor<days>(from);
  const days ahead = std::chrono::weekday(*weekday) - std::chrono::weekday(today);  // 0 to 6
  if (direction > 0) return with_rest(moment(today + (ahead == days(0) ? days(7) : ahead)));
  return with_rest(moment(today - days(7) + ahead));
}

Answer relative(Words words, Moment from) {
  if (words.size() == 1) {
    if (words[0] == "now") return moment(from);
    if (words[0] == "today") return with_rest(moment(from));
    if (words[0] == "yesterday") return with_rest(moment(from - days(1)));
    if (words[0] == "tomorrow") return with_rest(moment(from + days(1)));
  }
  if (words.size() == 2 && words[0] == "last") return last_or_next(from, -1, words[1]);
  if (words.size() == 2 && words[0] == "next") return last_or_next(from, 1, words[1]);
  if (words.size() == 3 && words[2] == "ago") {
    if (const auto count = count_of(words[0])) return units_away(from, -*count, words[1]);
  }
  if (words.size() == 3 && words[0] == "in") {
    if (const auto count = count_of(words[1])) return units_away(from, *count, words[2]);
  }
  return std::nullopt;
}

// "2024", "2024-03" or "2024-03-01".
Answer date_of_digits(std::string_view text) {
  const auto year = number(text.substr(0, 4), 4, 4);
  if (!year) return std::nullopt;
  if (text.size() == 4) return whole_year(*year);
  if (text.size() < 7 || text[4] != '-') return std::nullopt;
  const auto month = number(text.substr(5, 2), 2, 2);
  if (!month) return std::nullopt;
  if (text.size() == 7) return whole_month(*year, *month);
  const auto day = text[7] == '-' ? number(text.substr(8), 2, 2) : std::nullopt;
  return day ? whole_day(*year, *month, *day) : std::nullopt;
}

// "hh:mm", of a clock or an offset.
std::optional<std::chrono::minutes> hours_and_minutes(std::string_view text) {
  if (text.size() != 5 || text[2] != ':') return std::nullopt;
  const auto hour = number(text.substr(0, 2), 2, 2);
  const auto minute = number(text.substr(3), 2, 2);
  if (!hour || !minute || *hour > 23 || *minute > 59) return std::nullopt;
  return std::chrono::hours(*hour) + std::chrono::minutes(*minute);
}

// "2024-03-01t10:00:00z", with a fraction or an offset such as "+01:00" if there is one.
Answer timestamp(std::string_view text) {
  constexpr size_t kSecondsEnd = 19;
  if (text.size() <= kSecondsEnd || text[10] != 't' || text[16] != ':') return std::nullopt;
  const Answer date = date_of_digits(text.substr(0, 10));
  const auto time = hours_and_minutes(text.substr(11, 5));
  const auto second = number(text.substr(17, 2), 2, 2);
  if (!date || !time || !second || *second > 60) return std::nullopt;
  Moment at = Moment(microseconds(date->at_us)) + *time + std::chrono::seconds(*second);

  std::string_view rest = text.substr(kSecondsEnd);
  if (rest.starts_with('.')) {
    rest.remove_prefix(1);
    const size_t digits = std::min(rest.find_first_not_of("0123456789"), rest.size());
    if (digits == 0) return std::nullopt;
    int64_t unit = 100'000;
    for (const char digit : rest.substr(0, digits)) {
      at += microseconds((digit - '0') * unit);
      unit /= 10;
    }
    rest.remove_prefix(digits);
  }
  if (rest == "z") return moment(at);
  if (rest.empty() || (rest[0] != '+' && rest[0] != '-')) return std::nullopt;
  const auto offset = hours_and_minutes(rest.substr(1));
  if (!offset) return std::nullopt;
  return moment(rest[0] == '+' ? at - *offset : at + *offset);
}

Answer absolute(Words words) {
  if (words.size() == 1) {
    const Answer date = date_of_digits(words[0]);
    return date ? date : timestamp(words[0]);
  }
  const auto year = words.empty() ? std::nullopt : number(words.back(), 4, 4);
  if (!year) return std::nullopt;
  if (words.size() == 2) {
    const auto month = index_in(kMonths, words[0]);
    return month ? whole_month(*year, *month + 1) : std::nullopt;
  }
  if (words.size() != 3) return std::nullopt;
  const bool month_first = index_in(kMonths, words[0]).has_value();
  const auto month = index_in(kMonths, words[month_first ? 0 : 1]);
  const auto day = number(words[month_first ? 1 : 0], 1, 2);
  return month && day ? whole_day(*year, *month + 1, *day) : std::nullopt;
}

}  // namespace

std::optional<EventTime> resolve_event_time(std::string_view phrase, int64_t reference_us) {
  const std::string lower = to_lower(phrase);
  std::vector<std::string_view> words = split_words(lower);
  // Removes the comma of "march 1, 2024".
  if (words.size() > 2 && words[words.size() - 2].ends_with(',')) {
    words[words.size() - 2].remove_suffix(1);
  }
  const Moment reference{microseconds(reference_us)};
  if (reference >= kFirst && reference < kEnd) {
    if (const Answer answer = relative(words, reference)) return answer;
  }
  const bool is_led = words.size() > 1 && (words[0] == "in" || words[0] == "on");
  return absolute(Words(words).subspan(is_led ? 1 : 0));
}

}  // namespace kelbrant
