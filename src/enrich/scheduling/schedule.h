// When the episodes of a shard are enriched: at once, or a group at a time when enough of them
// wait, so that the episodes of several sessions share each model call. The settings are read from
// the environment when a node starts.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <variant>

#include "base/result.h"
#include "graph/types.h"
#include "settings/catalog.h"

namespace kelbrant::enrich {

struct StreamSchedule {
  bool operator==(const StreamSchedule&) const = default;
};

struct BatchSchedule {
  // Episodes in a model call.
  uint64_t flush_batch_size = settings::default_of("enrich.flush_batch_size");
  // Waiting episodes that flush a group; 0: disabled.
  uint64_t trigger_episodes = settings::default_of("enrich.flush_trigger_episodes");
  // The longest wait of an episode; 0: no limit.
  int64_t max_age_us = settings::default_of("enrich.flush_max_age_ms") * 1000;
  // Closing a session flushes its group.
  bool flush_on_close = true;

  bool operator==(const BatchSchedule&) const = default;
};

class Schedule {
 public:
  template <typename T>
  using Parsed = kelbrant::Result<T, std::string>;

  Schedule() = default;  // at once
  Schedule(BatchSchedule batch) : schedule_(batch) {}

  // "stream" or "batch", which alone uses `batch`.
  static Parsed<Schedule> parse(std::string_view name, const BatchSchedule& batch);

  // Null if episodes are enriched at once.
  const BatchSchedule* batch() const { return std::get_if<BatchSchedule>(&schedule_); }

  std::string describe() const;

  bool operator==(const Schedule&) const = default;

 private:
  std::variant<StreamSchedule, BatchSchedule> schedule_;
};

enum class FlushReason : uint8_t { kSessionClosed, kThreshold, kAge, kDraining };
std::string_view name_of(FlushReason reason);

// The variables KELBRANT_ENRICH_*.
struct EnrichSettings {
  Schedule schedule = {};
  uint64_t max_lanes = settings::default_of("enrich.lanes");  // threads
  uint64_t group_lane_cap = 0;  // sessions of one group that are worked on at a time; 0: all
  // Episodes in one extraction call; 1: each on its own.
  uint64_t batch_size = settings::default_of("enrich.batch_size");
  std::string group_prefix = {};     // only groups that begin so
  std::string priority_prefix = {};  // groups that begin so go first
  uint32_t propagation_hops = settings::default_of("enrich.propagation_hops");
  bool has_subject_entity = false;
  bool folded_lease = false;

  // Fails if the schedule is unknown or one of its numbers cannot be read, so that no node runs on
  // another one than the operator chose. All other settings then have their defaults.
  static Schedule::Parsed<EnrichSettings> from_environment();
};

// For how long each episode that could be worked on has been waiting, as far as this node knows.
class WaitClock {
 public:
  int64_t observe(const graph::Uuid16& episode, int64_t now_us);

  // Forgets all other episodes.
  void retain(const std::unordered_set<graph::Uuid16>& episodes);

 private:
  std::unordered_map<graph::Uuid16, int64_t> first_seen_us_;
};

}  // namespace kelbrant::enrich
