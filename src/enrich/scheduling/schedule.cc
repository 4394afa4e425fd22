#include "enrich/scheduling/schedule.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include <fmt/core.h>

#include "base/env.h"
#include "base/log.h"
#include "base/text/ascii.h"
#include "base/text/text.h"

namespace kelbrant::enrich {
namespace {

template <typename T>
using Parsed = Schedule::Parsed<T>;

std::string why_no_integer(std::string_view text) {
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  if (text.empty()) return "cannot parse integer from empty string";
  const bool is_digits = std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
  return is_digits ? "number too large to fit in target type" : "invalid digit found in string";
}

// Nothing for a variable that is unset or blank.
Parsed<std::optional<uint64_t>> env_count(const char* name) {
  const std::string value = env_text(name).value_or("");
  const std::string_view digits = trim_white_space(value);
  if (digits.empty()) return std::nullopt;
  if (const auto count = parse_decimal(digits)) return count;
  return fail(fmt::format("{}={} is not a non-negative integer: {}", name, quoted_text(value),
                          why_no_integer(digits)));
}

Parsed<int64_t> max_age_us() {
  constexpr const char* kName = "KELBRANT_ENRICH_FLUSH_MAX_AGE_MS";
  const std::string value = env_text(kName).value_or("");
  const std::string_view digits = trim_white_space(value);
  if (digits.empty()) return BatchSchedule().max_age_us;
  const bool is_negative = digits.starts_with('-');
  const auto ms = parse_decimal<uint64_t>(is_negative ? digits.substr(1) : digits);
  constexpr uint64_t kMax = std::numeric_limits<int64_t>::max();
  if (!ms || *ms > kMax || digits.starts_with("-+")) {
    return fail(fmt::format("{}={} is not an integer: {}", kName, quoted_text(value),
                            why_no_integer(digits)));
  }
  if (is_negative && *ms > 0) return fail(fmt::format("{} must be >= 0", kName));
  return static_cast<int64_t>(*ms > kMax / 1000 ? kMax : *ms * 1000);
}

Parsed<Schedule> resolve_schedule(uint64_t stream_batch_size) {
  BatchSchedule batch;
  const auto batch_size = TRY(env_count("KELBRANT_ENRICH_FLUSH_BATCH_SIZE"));
  batch.flush_batch_size = std::max<uint64_t>(
      batch_size.value_or(std::max(stream_batch_size, batch.flush_batch_size)), 1);
  batch.trigger_episodes =
      TRY(env_count("KELBRANT_ENRICH_FLUSH_TRIGGER_EPISODES")).value_or(batch.trigger_episodes);
  batch.max_age_us = TRY(max_age_us());
  return Schedule::parse(env_text("KELBRANT_ENRICH_SCHEDULE").value_or(""), batch);
}

bool is_one_of(const std::string& value, std::initializer_list<std::string_view> words) {
  return std::ranges::find(words, value) != words.end();
}

}  // namespace

Parsed<Schedule> Schedule::parse(std::string_view name, const BatchSchedule& batch) {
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

Parsed<EnrichSettings> EnrichSettings::from_environment() {
  const auto text = [](const char* name) { return env_text(name).value_or(""); };
  const auto count = [&](const char* name, uint64_t fallback) {
    return parse_decimal(text(name)).value_or(fallback);
  };
  const std::initializer_list<std::string_view> kYes{"1", "true", "yes"};

  EnrichSettings settings;
  settings.max_lanes = std::max<uint64_t>(count("KELBRANT_ENRICH_LANES", settings.max_lanes), 1);
  settings.group_lane_cap = count("KELBRANT_ENRICH_GROUP_LANE_CAP", settings.group_lane_cap);
  settings.group_prefix = text("KELBRANT_ENRICH_GROUP_PREFIX");
  settings.priority_prefix = text("KELBRANT_ENRICH_PRIORITY_PREFIX");
  settings.batch_size =
      is_one_of(text("KELBRANT_ENRICH_BATCH_DISABLE"), kYes)
          ? 1
          : std::max<uint64_t>(count("KELBRANT_ENRICH_BATCH_SIZE", settings.batch_size), 1);
  settings.propagation_hops = parse_decimal<uint32_t>(text("KELBRANT_ENRICH_PROPAGATION_HOPS"))
                                  .value_or(settings.propagation_hops);
  settings.has_subject_entity = is_one_of(text("KELBRANT_ENRICH_SUBJECT_ENTITY"), kYes);
  settings.folded_lease = is_one_of(to_lower(text("KELBRANT_ENRICH_FOLDED_LEASE")), {"1", "true"});
  settings.schedule = TRY(resolve_schedule(settings.batch_size));
  return settings;
}

int64_t WaitClock::observe(const graph::Uuid16& episode, int64_t now_us) {
  return now_us - first_seen_us_.try_emplace(episode, now_us).first->second;
}

void WaitClock::retain(const std::unordered_set<graph::Uuid16>& episodes) {
  std::erase_if(first_seen_us_, [&](const auto& entry) { return !episodes.contains(entry.first); });
}

InFlightFlushes::Claim::~Claim() {
  if (!flushes_) return;
  const MutexLock lock(flushes_->mutex_);
  flushes_->groups_.erase(group_id_);
}

std::optional<InFlightFlushes::Claim> InFlightFlushes::claim(const std::string& group_id) {
  const MutexLock lock(mutex_);
  if (groups_.insert(group_id).second) return std::optional<Claim>(std::in_place, *this, group_id);
  ++refused_;
  return std::nullopt;
}

}  // namespace kelbrant::enrich
