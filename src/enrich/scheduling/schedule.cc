#include "enrich/scheduling/schedule.h"

#include <algorithm>
#include <limits>

#include <fmt/core.h>

#include "base/env.h"
#include "base/log.h"
#include "base/text/ascii.h"
#include "base/text/text.h"
#include "settings/startup.h"

namespace kelbrant::enrich {
namespace {

using settings::Setting;

constexpr uint64_t kMostHops = std::numeric_limits<uint32_t>::max();

// Of a text that `parse_decimal` does not take.
std::string why_no_integer(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  if (text.empty()) return "cannot parse integer from empty string";
  const bool is_digits = std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
  return is_digits ? "number too large to fit in target type" : "invalid digit found in string";
}

// Nothing for a variable that is unset or blank.
Schedule::Parsed<std::optional<uint64_t>> given_count(Setting setting) {
  const std::string value = settings::startup_override(*setting).value_or("");
  const std::string_view digits = trim_white_space(value);
  if (digits.empty()) return std::nullopt;
  if (const auto count = parse_decimal(digits)) return count;
  return fail(fmt::format("{}={} is not a non-negative integer: {}", setting->env_var,
                          quoted_text(value), why_no_integer(digits)));
}

Schedule::Parsed<int64_t> given_max_age_us() {
  constexpr Setting kSetting = "enrich.flush_max_age_ms";
  constexpr uint64_t kMost = std::numeric_limits<int64_t>::max();
  const std::string value = settings::startup_override(*kSetting).value_or("");
  std::string_view digits = trim_white_space(value);
  if (digits.empty()) return BatchSchedule().max_age_us;
  const bool is_negative = digits.starts_with('-');
  if (is_negative) digits.remove_prefix(1);
  const auto ms = parse_decimal(digits);
  if (!ms || *ms > kMost) {
    return fail(fmt::format("{}={} is not an integer: {}", kSetting->env_var, quoted_text(value),
                            why_no_integer(digits)));
  }
  if (is_negative && *ms > 0) return fail(fmt::format("{} must be >= 0", kSetting->env_var));
  return static_cast<int64_t>(std::min(*ms, kMost / 1000) * 1000);
}

}  // namespace

Schedule::Parsed<Schedule> Schedule::parse(std::string_view name, const BatchSchedule& batch) {
  const std::string word = to_lower(trim_white_space(name));
  if (is_one_of(word, {"", "stream", "streaming"})) return Schedule();
  if (is_one_of(word, {"batch", "deferred"})) return Schedule(batch);
  return fail(fmt::format(R"(unknown enrichment schedule {} — expected "stream" or "batch")",
                          quoted_text(word)));
}

std::string Schedule::describe() const {
  if (!batch()) return "stream (advance the frontier eagerly)";
  return fmt::format(
      "batch (flush a group when: a session closes, or its backlog reaches {} episodes, or its "
      "oldest pending episode has waited the session's announced deadline — default {} ms; up to "
      "{} episodes per LLM call)",
      batch()->trigger_episodes, batch()->max_age_us / 1000, batch()->flush_batch_size);
}

std::string_view name_of(FlushReason reason) {
  switch (reason) {
    case FlushReason::kSessionClosed:
      return "session_closed";
    case FlushReason::kThreshold:
      return "threshold";
    case FlushReason::kAge:
      return "age";
    case FlushReason::kDraining:
      return "draining";
  }
  fatal("a flush has a reason");
}

Schedule::Parsed<EnrichSettings> EnrichSettings::from_environment() {
  using settings::startup_number;
  using settings::startup_switch;
  using settings::startup_text;
  EnrichSettings given;
  given.max_lanes = startup_number("enrich.lanes");
  given.group_lane_cap = startup_number("enrich.group_lane_cap");
  given.group_prefix = startup_text("enrich.group_prefix");
  given.priority_prefix = startup_text("enrich.priority_prefix");
  given.batch_size =
      startup_switch("enrich.batch_disable") ? 1 : startup_number("enrich.batch_size");
  given.propagation_hops = static_cast<uint32_t>(
      std::min<uint64_t>(startup_number("enrich.propagation_hops"), kMostHops));
  given.has_subject_entity = startup_switch("enrich.subject_entity");
  given.folded_lease = startup_switch("enrich.folded_lease");

  // Unless it is set, a flush shares at least as many episodes in a call as a stream does.
  BatchSchedule batch;
  const auto flush_batch_size = TRY(given_count("enrich.flush_batch_size"));
  batch.flush_batch_size = std::max<uint64_t>(
      flush_batch_size.value_or(std::max(batch.flush_batch_size, given.batch_size)), 1);
  batch.trigger_episodes =
      TRY(given_count("enrich.flush_trigger_episodes")).value_or(batch.trigger_episodes);
  batch.max_age_us = TRY(given_max_age_us());
  given.schedule = TRY(Schedule::parse(startup_text("enrich.schedule"), batch));
  return given;
}

int64_t WaitClock::observe(const graph::Uuid16& episode, int64_t now_us) {
  int64_t& first_us = first_seen_us_.try_emplace(episode, now_us).first->second;
  first_us = std::min(first_us, now_us);  // the clock may have been set back
  return now_us - first_us;
}

void WaitClock::retain(const std::unordered_set<graph::Uuid16>& episodes) {
  std::erase_if(first_seen_us_, [&](const auto& entry) { return !episodes.contains(entry.first); });
}

}  // namespace kelbrant::enrich
