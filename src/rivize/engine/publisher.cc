#include "rivize/engine/publisher.h"

#include <algorithm>

namespace kelbrant::rivize {

uint64_t Publisher::submit(uint64_t last_seq, std::span<WriteBuffer* const> buffers) {
  MutexLock lock(mutex_);
  for (WriteBuffer* buffer : buffers) {
    const Wal& wal = buffer->wal();
    if (wal.mode() == SyncMode::kFull && std::ranges::count(unsynced_, wal.file()) == 0) {
      unsynced_.push_back(wal.file());
    }
  }
  const bool others_wait = begun_ != ended_ || visible_seq_ != submitted_seq_;
  submitted_seq_ = last_seq;
  if (others_wait || !unsynced_.empty()) return begun_ + 1;
  visible_seq_ = last_seq;
  return 0;
}

Result<> Publisher::await(uint64_t round) {
  const auto can_begin = [&] { return ended_ == round - 1 && begun_ < round; };
  while (ended_ < round) {
    if (const uint64_t failed = failed_round_; failed != 0 && failed <= round) {
      if (failed < round) return poison_.check();
      MutexLock lock(mutex_);
      return failure_;
    }
    if (can_begin()) run(round);
    signal_of(round).await([&] { return ended_ >= round || failed_round_ != 0 || can_begin(); });
  }
  return {};
}

void Publisher::run(uint64_t round) {
  uint64_t last_seq = 0;
  std::vector<std::shared_ptr<LogFile>> files;
  {
    MutexLock lock(mutex_);
    if (begun_ >= round) return;  // another was faster
    begun_ = round;
    last_seq = submitted_seq_;
    files.swap(unsynced_);
  }
  Result<> synced;
  for (size_t i = 0; synced && i < files.size(); ++i) synced = files[i]->sync_for_commits();
  if (synced) {
    visible_seq_ = last_seq;
    ended_ = round;
    // Starts the next round first, so that the disk works while this one's commits are woken.
    signal_of(round + 1).raise_for_one();
  } else {
    {
      MutexLock lock(mutex_);
      failure_ = std::move(synced);
    }
    failed_round_ = round;
    signal_of(round + 1).raise();
  }
  signal_of(round).raise();
}

}  // namespace kelbrant::rivize
