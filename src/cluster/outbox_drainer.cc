#include "cluster/outbox_drainer.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/log.h"
#include "exec/engine.h"

namespace kelbrant::cluster {

using graph::OutboxRow;
using raft::in_context;
using raft::Outcome;

namespace {

constexpr size_t kLookBytes = 256 << 10;
constexpr uint64_t kTurnsBetweenRepairs = 10;

// Logs a failure once, and not again while it lasts.
void report(uint32_t shard, const Outcome<>& step, std::string& last_failure) {
  const std::string failure = step ? "" : step.error().text;
  if (std::exchange(last_failure, failure) == failure || step) return;
  log_line("outbox drain pass failed on shard {}: {}", shard, failure);
}

}  // namespace

OutboxDrainer::OutboxDrainer(std::shared_ptr<exec::Engine> source,
                             std::shared_ptr<const Coordinator> coordinator,
                             std::shared_ptr<GroupProposer> proposer)
    : source_(std::move(source)),
      coordinator_(std::move(coordinator)),
      proposer_(std::move(proposer)) {}

void OutboxDrainer::run_once() {
  if (!source_->status().is_leader()) return;
  report(source_->shard(), run_turn(), last_failure_);
}

bool OutboxDrainer::wait() {
  bool is_well = last_failure_.empty();
  for (auto& [target, destination] : destinations_) {
    destination.thread.join();
    is_well = is_well && destination.outcome;
  }
  return is_well;
}

Outcome<> OutboxDrainer::run_turn() {
  TRY(find_destinations());
  const bool repairs = turn_++ % kTurnsBetweenRepairs == 0;
  for (auto& [target, destination] : destinations_) {
    if (destination.is_at_work) continue;
    const bool has_rows = destination.delivery.next() < destination.end;
    const bool needs_repair = repairs && !destination.delivery.is_settled();
    if (has_rows || needs_repair) work_for(destination, repairs);
  }
  TRY(note_progress());
  return repairs ? trim() : Outcome<>();
}

Outcome<> OutboxDrainer::find_destinations() {
  const graph::Store& store = source_->store();
  const uint32_t shard = source_->shard();
  const uint64_t stored =
      TRY(in_context("read the watermark", graph::read_drain_watermark(store, shard)));
  if (watermark_ != stored) {  // the first turn, or the store was replaced
    destinations_.clear();
    watermark_ = stored;
    seen_ = stored - std::min(stored, OutboxDelivery::kRepairHorizon);
  }
  while (true) {
    const std::vector<OutboxRow> page =
        TRY(in_context("read the outbox", graph::scan_outbox(store, shard, seen_, {}, kLookBytes)));
    if (page.empty()) return {};
    for (const OutboxRow& row : page) {
      const uint32_t target = row.mirror.target_shard;
      const auto [known, is_new] =
          destinations_.try_emplace(target, *this, target, std::max(row.seq, stored));
      known->second.end = row.seq + 1;
    }
    seen_ = page.back().seq + 1;
  }
}

void OutboxDrainer::work_for(Destination& destination, bool repairs) {
  destination.is_at_work = true;
  const auto work = [&destination, repairs, shard = source_->shard(), end = destination.end] {
    OutboxDelivery& delivery = destination.delivery;
    destination.outcome = delivery.drain(end);
    if (destination.outcome && repairs) destination.outcome = delivery.repair();
    report(shard, destination.outcome, destination.last_failure);
    destination.is_at_work = false;
  };
  destination.thread = Thread::start_or_run("kelbrant-outbox", work);
}

// Stores the watermark: how far the slowest destination is.
Outcome<> OutboxDrainer::note_progress() {
  uint64_t watermark = seen_;
  for (const auto& [target, destination] : destinations_) {
    const uint64_t next = destination.delivery.next();
    if (next < destination.end) watermark = std::min(watermark, next);
  }
  if (watermark <= *watermark_) return {};
  TRY(in_context("write the watermark",
                 graph::write_drain_watermark(source_->store(), source_->shard(), watermark)));
  watermark_ = watermark;
  return {};
}

// Removes old rows on all replicas.
Outcome<> OutboxDrainer::trim() {
  if (trimmed_ == *watermark_) return {};
  const auto trim =
      TRY(in_context("read the outbox", graph::trim_outbox(source_->store(), source_->shard(),
                                                           OutboxDelivery::kRepairHorizon)));
  if (trim) {
    TRY(in_context("trim the outbox",
                   source_->commit(exec::CommitMode::kBackground, {.effects = {*trim}})));
  } else {
    trimmed_ = *watermark_;
  }
  return {};
}

}  // namespace kelbrant::cluster
