#include "cluster/load_reporter.h"

#include <algorithm>
#include <utility>

#include "base/clock.h"
#include "exec/engine.h"

namespace kelbrant::cluster {

LoadReporter::LoadReporter(std::shared_ptr<exec::Engine> engine,
                           std::shared_ptr<const Coordinator> coordinator,
                           std::shared_ptr<meta::MetaProposer> proposer)
    : engine_(std::move(engine)),
      coordinator_(std::move(coordinator)),
      proposer_(std::move(proposer)) {}

std::optional<pb::ShardLoad> LoadReporter::sample(int64_t now_us) {
  const raft::SharedStatus& group = engine_->status();
  if (!group.is_leader()) return std::nullopt;
  const RequestCounts counts = coordinator_->request_counts(engine_->shard());
  const uint64_t applied = group.applied();
  pb::ShardLoad load{.shard_id = engine_->shard(),
                     .apply_lag = std::max(group.committed(), applied) - applied,
                     .size_bytes = engine_->store().db_stats().bytes,
                     .sampled_at_us = static_cast<uint64_t>(now_us),
                     .seq = ++samples_};
  if (load.seq > 1 && now_us > last_us_) {
    const double seconds = static_cast<double>(now_us - last_us_) / 1e6;
    load.read_qps = static_cast<double>(counts.reads - last_counts_.reads) / seconds;
    load.write_qps = static_cast<double>(counts.writes - last_counts_.writes) / seconds;
  }
  last_counts_ = counts;
  last_us_ = now_us;
  return load;
}

void LoadReporter::report_once() {
  std::optional<pb::ShardLoad> load = sample(Clock::system().now_us());
  if (!load) return;
  pb::MetaCommand command;
  command.cmd.set_report_shard_load({.load = *std::move(load)});
  (void)proposer_->propose(command);
}

}  // namespace kelbrant::cluster
