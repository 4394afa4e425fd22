#include "rivize/engine/publisher.h"

#include <algorithm>

namespace kelbrant::rivize {

void Publisher::submit(uint64_t last_seq, std::span<Lane* const> lanes) {
  MutexLock lock(mutex_);
  for (Lane* lane : lanes) {
    const Wal& wal = lane->wal();
    if (wal.mode() == SyncMode::kFull && std::ranges::count(unsynced_, wal.file()) == 0) {
      unsynced_.push_back(wal.file());
    }
  }
  if (unsynced_.empty() && visible_seq_ == submitted_seq_) visible_seq_ = last_seq;
  submitted_seq_ = last_seq;
}

Result<> Publisher::await(uint64_t seq) {
  while (visible_seq_ < seq) {
    if (const uint64_t failed_through = failed_through_) {
      if (visible_seq_ >= seq) break;  // published just before the failure
      return seq <= failed_through ? fail(group_commit_error()) : poison_.check();
    }
    if (syncing_.exchange(true)) {
      sync_ended_.await([&] { return !syncing_ || visible_seq_ >= seq; });
      continue;
    }
    if (visible_seq_ < seq && failed_through_ == 0) sync_and_publish();
    syncing_ = false;
    sync_ended_.raise();
  }
  return {};
}

void Publisher::sync_and_publish() {
  uint64_t target = 0;
  {
    MutexLock lock(mutex_);
    target = submitted_seq_;
    being_synced_.swap(unsynced_);
  }
  const bool durable = std::ranges::all_of(
      being_synced_, [](const auto& file) { return file->sync_for_commits().has_value(); });
  being_synced_.clear();
  (durable ? visible_seq_ : failed_through_) = target;
}

}  // namespace kelbrant::rivize
