#include "enrich/scheduling/schedule.h"

#include <algorithm>
#include <limits>

#include <fmt/core.h>

#include "base/log.h"
#include "base/text/ascii.h"
#include "base/text/text.h"
#include "settings/startup.h"

namespace kelbrant::enrich {
namespace {

constexpr uint64_t kMostHops = std::numeric_limits<uint32_t>::max();

bool is_one_of(const std::string& value, std::initializer_list<std::string_view> words) {
  return std::ranges::find(words, value) != words.end();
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
  given.max_lanes = std::max<uint64_t>(startup_number("enrich.lanes"), 1);
  given.group_lane_cap = startup_number("enrich.group_lane_cap");
  given.group_prefix = startup_text("enrich.group_prefix");
  given.priority_prefix = startup_text("enrich.priority_prefix");
  given.batch_size = startup_switch("enrich.batch_disable")
                         ? 1
                         : std::max<uint64_t>(startup_number("enrich.batch_size"), 1);
  given.propagation_hops = static_cast<uint32_t>(
      std::min<uint64_t>(startup_number("enrich.propagation_hops"), kMostHops));
  given.has_subject_entity = startup_switch("enrich.subject_entity");
  given.folded_lease = startup_switch("enrich.folded_lease");

  // Unless it is set, a flush shares at least as many episodes in a call as a stream does.
  const uint64_t width = settings::startup_override(*settings::Setting("enrich.flush_batch_size"))
                             ? 1
                             : given.batch_size;
  constexpr uint64_t kLongestMs = std::numeric_limits<int64_t>::max() / 1000;
  given.schedule = TRY(Schedule::parse(
      startup_text("enrich.schedule"),
      {.flush_batch_size = std::max(startup_number("enrich.flush_batch_size"), width),
       .trigger_episodes = startup_number("enrich.flush_trigger_episodes"),
       .max_age_us = static_cast<int64_t>(
           std::min(startup_number("enrich.flush_max_age_ms"), kLongestMs) * 1000)}));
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
