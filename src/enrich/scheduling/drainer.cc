#include "enrich/scheduling/drainer.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "enrich/stages/stages.h"
#include "graph/apply/feed.h"
#include "inference/debug_logged_backend.h"
#include "inference/role_backend.h"

namespace kelbrant::enrich {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr milliseconds kPollInterval{50};
constexpr milliseconds kMaxPollInterval{5'000};

std::shared_ptr<EnrichmentWorker> make_worker(const DrainerCollaborators& with,
                                              const EnrichSettings& settings,
                                              std::stop_token stop) {
  const std::shared_ptr<DebugSink> debug_sink = with.debug_sink ? with.debug_sink : noop_sink();
  auto backend = inference::DebugLoggedBackend::wrap(inference::build_live_role_backend(with.roles),
                                                     debug_sink);
  auto stages = std::make_shared<Stages>(
      with.engine, std::move(backend), with.prompts, with.roles,
      StageConfiguration{.resolution = {.has_subject = settings.has_subject_entity},
                         .temporal = {.propagation_hops = settings.propagation_hops},
                         .review = {.reviewers = with.reviewers}});
  return std::make_shared<EnrichmentWorker>(
      WorkerCollaborators{.node_id = with.node_id,
                          .engine = with.engine,
                          .stages = std::move(stages),
                          .prompts = with.prompts,
                          .debug_sink = debug_sink,
                          .trigger_sink = with.trigger_sink,
                          .memory_ops = with.memory_ops,
                          .folded_lease = settings.folded_lease,
                          .stop = std::move(stop)});
}

// Rings the alarm when a commit adds waiting episodes.
class Doorbell final : public graph::FeedFollower {
 public:
  explicit Doorbell(std::shared_ptr<Alarm> alarm) : alarm_(std::move(alarm)) {}

  void on_commit(uint64_t, std::span<const graph::RowChange> changes) override {
    const bool has_work = std::ranges::any_of(changes, [](const graph::RowChange& change) {
      return change.family == graph::Cf::kEnrichPending && change.value;
    });
    if (has_work) alarm_->ring();
  }
  void on_replaced() override { alarm_->ring(); }

 private:
  const std::shared_ptr<Alarm> alarm_;
};

}  // namespace

EnrichmentDrainer::EnrichmentDrainer(DrainerCollaborators with, EnrichSettings settings)
    : engine_(with.engine),
      alarm_(std::make_shared<Alarm>()),
      gate_(engine_->shard(), with.roles, with.reviewers, with.memory_ops),
      worker_(make_worker(with, settings, stop_.get_token())),
      pool_(worker_, settings, alarm_) {
  if (settings.folded_lease) {
    log_line(
        "WARNING: KELBRANT_ENRICH_FOLDED_LEASE is ENABLED — this flag is UNSAFE. It emits "
        "enrichment fact edges whose endpoints may be uncommitted (an endpoint-ordering "
        "violation that can stop a cluster and silently drops fact edges). It is off by default "
        "for a reason; unset it unless you are testing it.");
  }
  log_line("enrichment drainer (shard {}): schedule = {}", engine_->shard(),
           settings.schedule.describe());
  engine_->feed().follow(std::array{graph::Cf::kEnrichPending}, std::make_shared<Doorbell>(alarm_));
  thread_ = Thread("kelbrant-enrich-drainer", [this] { run(); }, "spawn enrichment drainer thread");
}

EnrichmentDrainer::~EnrichmentDrainer() {
  stop_.request_stop();
  alarm_->stop();
}

void EnrichmentDrainer::run() {
  const uint32_t shard = engine_->shard();
  const Clock& clock = Clock::system();
  milliseconds interval = kPollInterval;
  bool is_backed_off = false;
  std::optional<steady_clock::time_point> gate_reported;
  uint64_t passes = 0;
  uint64_t advanced_total = 0;
  uint64_t zero_advance_streak = 0;
  steady_clock::time_point heartbeat = steady_clock::now();
  steady_clock::time_point swept = heartbeat;
  const auto every = [](steady_clock::time_point& last, std::chrono::seconds time) {
    const auto now = steady_clock::now();
    if (now - last < time) return false;
    last = now;
    return true;
  };

  while (true) {
    if (every(swept, std::chrono::seconds(15))) worker_->forget_lost_operations();
    if (const std::string& reason = gate_.check(clock.now_us()); !reason.empty()) {
      if (!gate_reported || every(*gate_reported, std::chrono::seconds(30))) {
        log_line("enrichment drainer (shard {}): pipeline not buildable yet, waiting: {}", shard,
                 reason);
        gate_reported = steady_clock::now();
      }
      if (!alarm_->sleep(kPollInterval, false)) return;
      continue;
    }
    gate_reported.reset();

    const bool leads = engine_->status().is_leader();
    if (every(heartbeat, std::chrono::seconds(15))) {
      log_line(
          "enrichment drainer (shard {}): heartbeat leads={} passes={} advanced_total={} "
          "zero_advance_streak={} poll_interval_ms={} (entering sweep)",
          shard, leads, passes, advanced_total, zero_advance_streak, interval.count());
    }

    const Result<uint64_t> advanced = leads ? pool_.poll_once() : Result<uint64_t>(0);
    if (advanced) {
      ++passes;
      advanced_total += *advanced;
      zero_advance_streak = *advanced > 0 ? 0 : zero_advance_streak + 1;
    } else if (!stop_.stop_requested()) {
      log_line("enrichment drainer (shard {}): pass failed (retrying): {}", shard,
               advanced.error().message());
    }

    const bool is_idle = advanced && *advanced == 0;
    interval = is_idle ? std::min(2 * interval, kMaxPollInterval) : kPollInterval;
    if (is_idle && interval == kMaxPollInterval && !std::exchange(is_backed_off, true)) {
      log_line("enrichment drainer (shard {}): idle — backing off polling to {}ms", shard,
               interval.count());
    } else if (!is_idle && std::exchange(is_backed_off, false)) {
      log_line("enrichment drainer (shard {}): work resumed — polling every {}ms", shard,
               interval.count());
    }

    // After progress, look again at once: more episodes may be waiting.
    std::chrono::nanoseconds sleep = advanced && !is_idle ? milliseconds(0) : interval;
    if (const auto due_us = pool_.next_due_us(); is_idle && leads && due_us) {
      const std::chrono::microseconds left(std::max<int64_t>(*due_us - clock.now_us(), 0));
      sleep = std::min<std::chrono::nanoseconds>(sleep, left);
    }
    if (!alarm_->sleep(sleep, leads && advanced)) return;
  }
}

}  // namespace kelbrant::enrich
