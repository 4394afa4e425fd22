#include "enrich/scheduling/pool.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <limits>
#include <ranges>
#include <string_view>
#include <tuple>
#include <unordered_map>

#include <fmt/ranges.h>

#include "base/log.h"
#include "base/text/text.h"
#include "graph/attributes.h"
#include "graph/records.h"

namespace kelbrant::enrich {
namespace {

using enum pb::EnrichState;
using std::chrono::steady_clock;

// Lines that would come many times a second: one of a kind for all shards of the process.
class RateLimit {
 public:
  explicit constexpr RateLimit(int64_t interval_us) : interval_us_(interval_us) {}

  bool pass(int64_t now_us) {
    int64_t last_us = last_us_;
    return now_us - last_us >= interval_us_ && last_us_.compare_exchange_strong(last_us, now_us);
  }

 private:
  const int64_t interval_us_;
  std::atomic<int64_t> last_us_ = 0;
};

constinit RateLimit pass_lines(5'000'000);
constinit RateLimit idle_lines(20'000'000);
constinit RateLimit refusal_lines(5'000'000);
constinit RateLimit unknown_state_lines(20'000'000);

int64_t ms_since(steady_clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start).count();
}

bool is_extraction(pb::EnrichState target) {
  return target == kEntitiesExtracted || target == kFactsExtracted;
}

bool asks_a_model(pb::EnrichState target) {
  return is_extraction(target) || target == kEntitiesResolved || target == kTemporalExtracted ||
         target == kInvalidated;
}

const std::string& group_of(const Episode& episode) { return episode.second.group_id; }
pb::EnrichState target_of(const Episode& episode) { return next_state(episode.second.state); }

// One of each group in turn, so that a group with many sessions keeps none of the others waiting.
// The episodes come sorted by group.
std::vector<Episode> stripe_lanes_by_group(std::vector<Episode> lanes) {
  std::vector<std::pair<size_t, size_t>> places;  // the turn in which a lane comes, then its place
  places.reserve(lanes.size());
  for (size_t i = 0, turn = 0; i < lanes.size(); ++i, ++turn) {
    if (i > 0 && group_of(lanes[i]) != group_of(lanes[i - 1])) turn = 0;
    places.emplace_back(turn, i);
  }
  std::ranges::sort(places);
  std::vector<Episode> striped;
  striped.reserve(lanes.size());
  for (const auto& [turn, place] : places) striped.push_back(std::move(lanes[place]));
  return striped;
}

// Of a session, which a client may close, and for which it may have said how long a turn can wait.
struct SessionSchedule {
  bool closed = false;
  std::optional<int64_t> max_age_us;
};

Result<SessionSchedule> read_session_schedule(rivize::Txn& txn, const graph::Store& store,
                                              uint32_t shard, ByteView session_uuid) {
  const auto session = Uuid16::from_bytes(session_uuid);
  if (!session) return SessionSchedule();
  const auto node = TRY(graph::get_node(txn, store, shard, *session));
  if (!node) return SessionSchedule();
  SessionSchedule schedule;
  const std::string* const state = graph::text_at(node->attributes, "state");
  schedule.closed = state && *state == "closed";
  if (const pb::PValue* max_age = node->attributes.get("enrich_max_age_ms")) {
    const int64_t* ms = max_age->kind.int_value();
    constexpr int64_t kMaxMs = std::numeric_limits<int64_t>::max() / 1000;
    if (ms && *ms > 0) schedule.max_age_us = std::min(*ms, kMaxMs) * 1000;
  }
  return schedule;
}

}  // namespace

EnrichmentPool::EnrichmentPool(std::shared_ptr<EnrichmentWorker> worker, EnrichSettings settings)
    : worker_(std::move(worker)),
      settings_(std::move(settings)),
      threads_(settings_.max_lanes),
      lanes_(worker_->engine().store(), worker_->engine().shard()) {}

Result<uint64_t> EnrichmentPool::poll_once() {
  // After a snapshot, this brings the queue of waiting episodes up to date.
  const auto readable = worker_->engine().begin_read(exec::ReadConsistency::leader());
  if (!readable) return fail(EnrichError::commit(readable.error()));
  const steady_clock::time_point start = steady_clock::now();
  const int64_t now_us = worker_->now_us();
  std::vector<Episode> lanes = TRY(leasable_lanes(now_us));
  const int64_t sweep_ms = ms_since(start);
  if (const BatchSchedule* batch = settings_.schedule.batch()) {
    return run_batch_pass(*batch, std::move(lanes), now_us, sweep_ms);
  }
  if (lanes.empty()) return 0;
  return run_stream(std::move(lanes), sweep_ms);
}

// --- Which ---

Result<std::vector<Episode>> EnrichmentPool::leasable_lanes(int64_t now_us) {
  std::vector<graph::PendingFrontier> frontier =
      TRY(lanes_.pending_frontier(settings_.group_prefix));
  // Only the newer version that has written such a state knows what comes next.
  std::erase_if(frontier, [&](const graph::PendingFrontier& row) {
    const pb::EnrichState state = row.checkpoint.state;
    if (state >= kPending && state <= kFailed) return false;
    if (unknown_state_lines.pass(now_us)) {
      log_line("enrichment sweep (shard {}): {}", worker_->engine().shard(),
               EnrichError::unknown_state(std::to_underlying(state)).message());
    }
    return true;
  });
  next_due_us_.reset();
  std::vector<Episode> lanes;
  for (graph::PendingFrontier& row : frontier) {
    Episode episode(row.episode, std::move(row.checkpoint));
    if (worker_->is_held(episode, now_us)) {
      const int64_t due_us = episode.second.lease->expires_at_us;
      next_due_us_ = std::min(next_due_us_.value_or(due_us), due_us);
    } else {
      lanes.push_back(std::move(episode));
    }
  }
  if (lanes.empty() && !frontier.empty() && idle_lines.pass(now_us)) {
    std::map<std::string_view, uint64_t> sessions;
    for (const graph::PendingFrontier& row : frontier) ++sessions[row.group_id];
    log_line(
        "enrichment sweep (shard {}): frontier={} lanes=0 dropped: lease={} (prefix filter: {})",
        worker_->engine().shard(), frontier.size(), frontier.size(),
        quoted_text(settings_.group_prefix));
    log_line("  frontier sessions by group: {}", sessions);
  }

  std::ranges::sort(lanes, {}, [](const Episode& episode) {
    return std::tuple<std::string_view, ByteView>(group_of(episode), episode.second.session_uuid);
  });
  const auto goes_first = [&](const Episode& episode) {
    return group_of(episode).starts_with(settings_.priority_prefix);
  };
  lanes = stripe_lanes_by_group(std::move(lanes));
  std::ranges::stable_partition(lanes, goes_first);
  if (settings_.group_lane_cap > 0 && !settings_.schedule.batch()) {
    std::unordered_map<std::string, uint64_t> taken;
    std::erase_if(lanes, [&](const Episode& episode) {
      return ++taken[group_of(episode)] > settings_.group_lane_cap;
    });
  }
  return lanes;
}

// --- At once ---

Result<uint64_t> EnrichmentPool::run_stream(std::vector<Episode> lanes, int64_t sweep_ms) {
  const steady_clock::time_point start = steady_clock::now();
  std::map<std::pair<std::string, pb::EnrichState>, std::vector<Episode>> extractions;
  std::vector<Episode> alone;
  for (Episode& episode : lanes) {
    const pb::EnrichState target = target_of(episode);
    if (settings_.batch_size > 1 && is_extraction(target)) {
      extractions[{group_of(episode), target}].push_back(std::move(episode));
    } else {
      alone.push_back(std::move(episode));
    }
  }
  std::vector<std::span<const Episode>> jobs;
  for (const auto& [key, episodes] : extractions) {
    std::span<const Episode> left = episodes;
    while (!left.empty()) {
      const size_t size = std::min<size_t>(left.size(), settings_.batch_size);
      jobs.push_back(left.first(size));
      left = left.subspan(size);
    }
  }

  const auto run_unit = [&](size_t unit) -> Result<uint64_t> {
    if (unit < jobs.size()) return TRY(advance_together(jobs[unit])).size();
    return run_lane(std::move(alone[unit - jobs.size()]));
  };
  const size_t units = jobs.size() + alone.size();
  const Result<uint64_t> advanced = run_units(units, run_unit);
  if (pass_lines.pass(worker_->now_us())) {
    log_line(
        "enrichment pass (shard {}): lanes={} threads={} batched={} advanced={} sweep={}ms "
        "run={}ms",
        worker_->engine().shard(), alone.size(), std::min(units, settings_.max_lanes),
        lanes.size() - alone.size(), advanced.value_or(0), sweep_ms, ms_since(start));
  }
  return advanced;
}

// As far as the episode comes without another extraction, which several sessions may share.
Result<uint64_t> EnrichmentPool::run_lane(Episode episode) {
  std::vector<Episode> leased = TRY(worker_->lease({&episode, 1}));
  if (leased.empty()) return 0;
  episode = std::move(leased.front());
  const bool may_ask = group_of(episode).starts_with(settings_.priority_prefix);
  const auto goes_on = [&] {
    const pb::EnrichState target = target_of(episode);
    if (is_terminal(episode.second.state)) return false;
    if (is_extraction(target) && settings_.batch_size > 1) return false;
    return may_ask || !asks_a_model(target);
  };
  uint64_t advanced = 0;
  do {
    EnrichmentWorker::Moved moved = TRY(worker_->advance(episode));
    if (!moved || moved->state == episode.second.state) break;
    episode.second = std::move(*moved);
    advanced = 1;
  } while (goes_on());
  return advanced;
}

Result<std::vector<Episode>> EnrichmentPool::advance_together(std::span<const Episode> episodes) {
  std::vector<Episode> leased = TRY(worker_->lease(episodes));
  std::vector<Episode> advanced;
  if (leased.empty()) return advanced;
  auto prepared = worker_->run(target_of(leased.front()), leased);
  for (size_t i = 0; i < leased.size(); ++i) {
    auto& [episode, checkpoint] = leased[i];
    // One of them may be at fault: alone, each answers for itself.
    EnrichmentWorker::Moved moved = prepared
                                        ? TRY(worker_->commit(leased[i], std::move((*prepared)[i])))
                                        : TRY(worker_->advance(leased[i]));
    if (!moved) continue;
    if (moved->state != checkpoint.state) {
      advanced.emplace_back(episode, std::move(*moved));
    } else if (!prepared && moved->attempt == checkpoint.attempt) {
      // The model cannot be reached, be it for this one alone: the others come again without it.
      break;
    }
  }
  return advanced;
}

// The helpers take the units in their order. An error does not keep the others from running.
Result<uint64_t> EnrichmentPool::run_units(size_t units, Unit run) {
  std::vector<Result<uint64_t>> results(units);
  threads_.run(units, [&](size_t unit) { results[unit] = run(unit); });
  uint64_t advanced = 0;
  for (const Result<uint64_t>& result : results) advanced += TRY(result);
  return advanced;
}

// --- A group at a time ---

Result<uint64_t> EnrichmentPool::run_batch_pass(const BatchSchedule& schedule,
                                                std::vector<Episode> lanes, int64_t now_us,
                                                int64_t sweep_ms) {
  const steady_clock::time_point start = steady_clock::now();
  std::vector<WaitingGroup> groups = TRY(waiting_groups(schedule, std::move(lanes), now_us));
  std::vector<std::pair<WaitingGroup*, FlushReason>> flushes;
  std::vector<const WaitingGroup*> deferred;
  for (WaitingGroup& group : groups) {
    if (const auto reason = reason_to_flush(schedule, group)) {
      draining_.insert(group.id);
      flushes.emplace_back(&group, *reason);
      continue;
    }
    deferred.push_back(&group);
    if (group.deadline_us == 0 || group.pending == 0) continue;
    const int64_t due_us = now_us + (group.deadline_us - group.waited_us);
    next_due_us_ = std::min(next_due_us_.value_or(due_us), due_us);
  }

  const Result<uint64_t> advanced = run_units(flushes.size(), [&](size_t unit) {
    auto& [group, reason] = flushes[unit];
    return flush_group(schedule, group->id, reason, std::move(group->episodes));
  });
  if (groups.empty() || !pass_lines.pass(now_us)) return advanced;
  log_line(
      "enrichment batch pass (shard {}): groups={} flushing={} deferred={} advanced={} sweep={}ms "
      "run={}ms",
      worker_->engine().shard(), groups.size(), flushes.size(), deferred.size(),
      advanced.value_or(0), sweep_ms, ms_since(start));
  constexpr size_t kMaxShown = 8;
  for (const WaitingGroup* group : deferred | std::views::take(kMaxShown)) {
    const int64_t waited_s = group->waited_us / 1'000'000;
    if (group->deadline_us == 0) {
      log_line(
          "  deferred {}: pending={} waited={}s — waiting for a session close or {} pending "
          "episodes (no age deadline configured)",
          group->id, group->pending, waited_s, schedule.trigger_episodes);
    } else {
      log_line(
          "  deferred {}: pending={} waited={}s of {}s — flushes on the deadline, a session "
          "close, or {} pending episodes",
          group->id, group->pending, waited_s, group->deadline_us / 1'000'000,
          schedule.trigger_episodes);
    }
  }
  return advanced;
}

// In the order of their lanes.
Result<std::vector<EnrichmentPool::WaitingGroup>> EnrichmentPool::waiting_groups(
    const BatchSchedule& schedule, std::vector<Episode> lanes, int64_t now_us) {
  const graph::Store& store = worker_->engine().store();
  rivize::Txn txn = store.begin();
  std::unordered_map<Bytes, SessionSchedule> sessions;
  const auto session_schedule = [&](const Bytes& session) -> Result<SessionSchedule> {
    const auto known = sessions.find(session);
    if (known != sessions.end()) return known->second;
    return sessions[session] =
               TRY(read_session_schedule(txn, store, worker_->engine().shard(), session));
  };

  std::unordered_set<Uuid16> runnable;
  for (const auto& [episode, checkpoint] : lanes) runnable.insert(episode);
  waits_.retain(runnable);

  struct Backlog {
    uint64_t pending = 0;
    bool has_closed_session = false;
  };
  std::unordered_map<std::string, Backlog> backlogs;
  const uint64_t cap = std::max<uint64_t>(schedule.trigger_episodes, 1);
  for (const auto& [group_id, session, pending] :
       TRY(lanes_.pending_backlog(settings_.group_prefix, cap))) {
    Backlog& backlog = backlogs[group_id];
    backlog.pending += pending;
    backlog.has_closed_session |= TRY(session_schedule(session)).closed;
  }
  std::erase_if(draining_, [&](const std::string& group) { return !backlogs.contains(group); });

  std::vector<WaitingGroup> groups;
  std::unordered_map<std::string, size_t> places;
  for (Episode& episode : lanes) {
    const auto [place, is_new] = places.try_emplace(group_of(episode), groups.size());
    if (is_new) {
      const Backlog& backlog = backlogs[group_of(episode)];
      groups.push_back({.id = group_of(episode),
                        .pending = backlog.pending,
                        .has_closed_session = backlog.has_closed_session});
    }
    WaitingGroup& group = groups[place->second];
    const int64_t waited_us = waits_.observe(episode.first, now_us);
    const int64_t deadline_us =
        TRY(session_schedule(episode.second.session_uuid)).max_age_us.value_or(schedule.max_age_us);
    const bool is_most_overdue =
        group.deadline_us == 0 || waited_us - deadline_us > group.waited_us - group.deadline_us;
    if (deadline_us > 0 && is_most_overdue) {
      group.waited_us = waited_us;
      group.deadline_us = deadline_us;
    }
    group.episodes.push_back(std::move(episode));
  }
  return groups;
}

std::optional<FlushReason> EnrichmentPool::reason_to_flush(const BatchSchedule& schedule,
                                                           const WaitingGroup& group) const {
  if (group.pending == 0) return std::nullopt;
  if (draining_.contains(group.id)) return FlushReason::kDraining;
  if (schedule.flush_on_close && group.has_closed_session) return FlushReason::kSessionClosed;
  if (schedule.trigger_episodes > 0 && group.pending >= schedule.trigger_episodes) {
    return FlushReason::kThreshold;
  }
  if (group.deadline_us > 0 && group.waited_us >= group.deadline_us) return FlushReason::kAge;
  return std::nullopt;
}

Result<uint64_t> EnrichmentPool::flush_group(const BatchSchedule& schedule,
                                             const std::string& group_id, FlushReason reason,
                                             std::vector<Episode> episodes) {
  const steady_clock::time_point start = steady_clock::now();
  const uint32_t shard = worker_->engine().shard();
  const auto claim = flushes_.claim(group_id);
  if (!claim) {
    if (refusal_lines.pass(worker_->now_us())) {
      log_line(
          "enrichment flush (shard {}, group {}): SKIPPED (reason={}) — a flush of this group "
          "is already in flight, and two flushes of one group overwrite each other's "
          "checkpoints. {} skipped since boot; the group is not stalled (the holder is "
          "draining it), but something is scheduling two writers onto one group.",
          shard, group_id, name_of(reason), flushes_.refused());
    }
    return 0;
  }

  const size_t frontier = episodes.size();
  std::unordered_set<Uuid16> advanced;
  std::map<pb::EnrichState, std::vector<Episode>> work;
  for (Episode& episode : episodes) work[target_of(episode)].push_back(std::move(episode));
  // Those that have come furthest wait for the others, so that they go on together.
  while (!work.empty()) {
    const std::vector<Episode> next = std::move(work.extract(work.begin()).mapped());
    std::span<const Episode> left = next;
    while (!left.empty()) {
      const size_t size = std::min<size_t>(left.size(), schedule.flush_batch_size);
      for (Episode& episode : TRY(advance_together(left.first(size)))) {
        advanced.insert(episode.first);
        if (!is_terminal(episode.second.state)) {
          work[target_of(episode)].push_back(std::move(episode));
        }
      }
      left = left.subspan(size);
    }
  }
  log_line("enrichment flush (shard {}, group {}): reason={} frontier={} advanced={} in {}ms",
           shard, group_id, name_of(reason), frontier, advanced.size(), ms_since(start));
  return advanced.size();
}

}  // namespace kelbrant::enrich
