#include "rivize/engine/compactor.h"

#include <algorithm>
#include <chrono>

#include "rivize/levels/compaction.h"
#include "rivize/levels/level_host.h"
#include "rivize/levels/part_mover.h"

namespace kelbrant::rivize {

class Compactor::Host final : public LevelHost {
 public:
  Host(Compactor& compactor, ColumnFamily& family) : compactor_(compactor), family_(family) {}

  std::shared_ptr<const Levels> levels() override { return compactor_.catalog_.levels_of(family_); }
  Readers readers() override { return compactor_.snapshots_.readers(); }
  uint64_t next_table_id() override { return compactor_.catalog_.next_table_id(); }
  bool stopping() override { return compactor_.stopping_ || compactor_.poison_.is_set(); }

  Result<> install(const LevelEdit& tables) override {
    const FamilyEdit edit{&family_, tables};
    return compactor_.catalog_.install({&edit, 1});
  }

 private:
  Compactor& compactor_;
  ColumnFamily& family_;
};

Compactor::Compactor(const Options& options, const Poison& poison, Catalog& catalog,
                     Snapshots& snapshots, Signal& room)
    : options_(options), poison_(poison), catalog_(catalog), snapshots_(snapshots), room_(room) {}

void Compactor::start() {
  thread_ = Thread("vesk-compact", [this] { run(); }, "spawn compaction worker");
}

void Compactor::stop() {
  {
    MutexLock lock(mutex_);
    stopping_ = true;
    changed_.notify_all();
    for (ColumnFamily* family : catalog_.families()) family->overdue_tables = 0;
    room_.raise();
  }
  thread_.join();
}

void Compactor::consider(ColumnFamily& family) {
  MutexLock lock(mutex_);
  consider_locked(family);
}

void Compactor::consider_locked(ColumnFamily& family) {
  const ColumnFamilyConfig& config = family.space.config;
  const std::shared_ptr<const Levels> levels = catalog_.levels_of(family);
  const auto last = last_outcomes_.find(&family);
  const bool merges_come = config.compaction_style == CompactionStyle::kLevel && !stopping_ &&
                           (last == last_outcomes_.end() || last->second);
  const size_t tables = merges_come ? levels->level(0).size() : 0;
  family.overdue_tables = tables - std::min<size_t>(tables, config.l0_compaction_trigger);
  room_.raise();

  if (!compaction_due(config, *levels, snapshots_.readers())) return;
  if (std::ranges::count(queue_, &family) == 0) queue_.push_back(&family);
  changed_.notify_all();
}

Result<> Compactor::await_idle() {
  MutexLock lock(mutex_);
  while ((compacting_ || !queue_.empty()) && !stopping_) changed_.wait(mutex_);
  for (const auto& [family, outcome] : last_outcomes_) TRY(outcome);
  return {};
}

std::string Compactor::last_failure() {
  MutexLock lock(mutex_);
  return last_failure_;
}

void Compactor::run() {
  using std::chrono::steady_clock;
  const bool moves_parts = options_.part_move_interval.count() > 0;
  steady_clock::time_point next_move = steady_clock::now() + options_.part_move_interval;
  MutexLock lock(mutex_);
  while (!stopping_) {
    if (!queue_.empty()) {
      compact_next();
    } else if (moves_parts) {
      changed_.wait_until(mutex_, next_move);
    } else {
      changed_.wait(mutex_);
    }
    if (moves_parts && steady_clock::now() >= next_move) {
      // A reader may have gone for whom a table has old versions.
      for (ColumnFamily* family : catalog_.families()) consider_locked(*family);
      MutexUnlock unlock(mutex_);
      move_aged_parts();
      next_move = steady_clock::now() + options_.part_move_interval;
    }
  }
}

void Compactor::compact_next() {
  ColumnFamily& family = *queue_.front();
  queue_.pop_front();
  compacting_ = true;
  Result<bool> outcome = false;
  if (Host host(*this, family); !host.stopping()) {
    MutexUnlock unlock(mutex_);
    // This merge may need the disk space of files that earlier ones replaced.
    family.space.store->await_removals();
    outcome = compact(family.space, host, std::max<uint64_t>(options_.flush_threads, 1));
    if (!outcome && options_.on_failed_merge) options_.on_failed_merge(outcome.error());
  }
  if (outcome) {
    last_outcomes_[&family] = {};
    if (*outcome) consider_locked(family);
  } else {
    last_failure_ = outcome.error().message();
    last_outcomes_[&family] = fail(outcome.error());
    family.overdue_tables = 0;
    room_.raise();
  }
  compacting_ = false;
  changed_.notify_all();
}

void Compactor::move_aged_parts() {
  for (ColumnFamily* family : catalog_.families()) {
    if (Host host(*this, *family); !host.stopping()) (void)move_parts(family->space, host);
  }
}

}  // namespace kelbrant::rivize
