#include "rivize/engine/commit_pipeline.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/text/text.h"

namespace kelbrant::rivize {

namespace {

using Kind = Error::Kind;

// A leader serves several groups, as its caches are warm, but its own caller is waiting too.
constexpr int kGroupsPerTurn = 4;

}  // namespace

// A queued commit. On its thread's stack, so the leader must not touch it once `done` is set.
struct CommitPipeline::Ticket {
  const Commit& commit;
  Ticket* earlier = nullptr;
  Result<> outcome;
  uint64_t round = 0;
  std::atomic<bool> done = false;

  // Set by `search_ahead`. The view keeps the memtable alive, so that no other gets its address.
  std::shared_ptr<const View> view;
  std::optional<Memtable::Place> place;
};

CommitPipeline::CommitPipeline(WriteBuffer& buffer, TableStore& store, const Poison& poison,
                               Signal& room, CurrentView& view, Publisher& publisher,
                               Flusher& flusher)
    : buffer_(buffer),
      store_(store),
      poison_(poison),
      room_(room),
      view_(view),
      publisher_(publisher),
      flusher_(flusher) {}

void CommitPipeline::resume_after(uint64_t seq) {
  MutexLock lock(mutex_);
  last_seq_ = seq;
  publisher_.submit(seq, nullptr);
}

Result<> CommitPipeline::commit(const Commit& commit) {
  TRY(admit(commit));
  Ticket ticket{.commit = commit};
  if (leading_ && commit.writes.all().size() == 1) search_ahead(ticket);
  take_turn(ticket);
  // Waits after a conflict, too: a retry from before the winner is visible would fail again.
  const Result<> visible = publisher_.await(ticket.round);
  return ticket.outcome ? visible : ticket.outcome;
}

// Backpressure: waits while flushes or merges are far behind. Refuses what no frame can hold.
Result<> CommitPipeline::admit(const Commit& commit) {
  room_.await([&] { return !buffer_.is_backlogged() || poison_.is_set(); });
  uint64_t payload = 0;
  const ColumnFamily* slowest = nullptr;
  for (const FamilyRecord& write : commit.writes.all()) {
    payload +=
        kMaxRecordOverhead + kFamilyIdSize + write.record.key.size() + write.record.value.size();
    if (Throttle::slows(*write.family) &&
        (slowest == nullptr || slowest->overdue_tables < write.family->overdue_tables)) {
      slowest = write.family;
    }
  }
  if (payload > kMaxFramePayload) {
    return fail(Error(Kind::kTooLarge, "commit does not fit one log frame"));
  }
  if (slowest != nullptr) {
    throttle_.wait(*slowest, static_cast<double>(payload) / buffer_.write_buffer_size());
  }
  return {};
}

// Searches the memtable for the place of a single record. That is most of the leader's work for it,
// and the commit's own thread would only be waiting for the leader.
void CommitPipeline::search_ahead(Ticket& ticket) {
  const FamilyRecord& write = ticket.commit.writes.all().front();
  ticket.view = view_.get();
  ticket.place = (*ticket.view)[write.family->slot].memtables.front()->place_for(write.key());
}

void CommitPipeline::take_turn(Ticket& ticket) {
  // In `Full` mode a commit waits for an fsync anyway. So it sleeps at once, and the leader wakes
  // nobody between two groups: meanwhile others would queue up and fall asleep too.
  const bool spins = buffer_.sync_mode() != SyncMode::kFull;
  ticket.earlier = queue_.load(std::memory_order_relaxed);
  while (!queue_.compare_exchange_weak(ticket.earlier, &ticket)) {
  }
  while (!ticket.done) {
    if (leading_ || leading_.exchange(true)) {
      const auto turn_ended = [&] { return ticket.done || !leading_; };
      spins ? turn_ended_.spin_then_await(turn_ended) : turn_ended_.await(turn_ended);
      continue;
    }
    for (int served = 0; served < kGroupsPerTurn && queue_ != nullptr; ++served) {
      if (served > 0 && spins) turn_ended_.raise();
      serve_queue();
    }
    leading_ = false;
    turn_ended_.raise();
  }
}

void CommitPipeline::serve_queue() {
  MutexLock lock(mutex_);
  for (Ticket* ticket = queue_.exchange(nullptr); ticket != nullptr; ticket = ticket->earlier) {
    group_.push_back(ticket);
  }
  std::ranges::reverse(group_);
  uint64_t next_seq = last_seq_ + 1;
  for (Ticket* ticket : group_) {
    ticket->outcome = validate(ticket->commit);
    if (!ticket->outcome) continue;
    buffer_.stage(ticket->commit.writes.all(), next_seq);
    next_seq += ticket->commit.writes.all().size();
    accepted_.push_back(ticket);
  }

  if (const Result<> written = write_accepted()) {
    insert_accepted();
    const bool needs_sync = !accepted_.empty() && buffer_.sync_mode() == SyncMode::kFull;
    const uint64_t round =
        publisher_.submit(last_seq_, needs_sync ? buffer_.wal().file() : nullptr);
    for (Ticket* ticket : group_) ticket->round = round;
  } else {
    for (Ticket* ticket : accepted_) ticket->outcome = written;
  }
  buffer_.clear_staged();
  // A rotation that fails has either poisoned, or is tried again after the next commit.
  if (buffer_.is_full() && !buffer_.is_backlogged()) (void)rotate_locked();

  accepted_.clear();
  for (Ticket* ticket : group_) ticket->done = true;
  group_.clear();
}

Result<> CommitPipeline::validate(const Commit& commit) {
  TRY(poison_.check());
  if (!commit.unchanged_since) return {};
  const uint64_t since = *commit.unchanged_since;
  if (since == last_seq_ && accepted_.empty()) return {};

  const std::shared_ptr<const View> view = view_.get();
  for (const FamilyRecord& write : commit.writes.all()) {
    if (!TRY(changed(write, since, *view))) continue;
    return fail(Error(Kind::kConflict,
                      fmt::format("write-write conflict on key {}", byte_list(write.record.key))));
  }
  for (const FamilyRecord& read : commit.reads.all()) {
    if (TRY(changed(read, since, *view))) {
      return fail(Error(Kind::kConflict, "read-set changed"));
    }
  }
  return {};
}

Result<bool> CommitPipeline::changed(const FamilyRecord& used, uint64_t since, const View& view) {
  // Commits accepted earlier in this group are in no memtable yet.
  for (const Ticket* ahead : accepted_) {
    if (ahead->commit.writes.find(*used.family, used.key()) != nullptr) return true;
  }
  return view[used.family->slot].written_after(used.key(), since);
}

Result<> CommitPipeline::write_accepted() {
  if (accepted_.empty()) return {};
  const bool defers = std::ranges::all_of(
      accepted_, [](const Ticket* ticket) { return ticket->commit.deferrable; });
  return defers ? buffer_.defer_staged() : buffer_.write_staged();
}

void CommitPipeline::insert_accepted() {
  for (const Ticket* ticket : accepted_) {
    for (const FamilyRecord& write : ticket->commit.writes.all()) {
      RecordRef record = write.record;
      record.seq = ++last_seq_;
      buffer_.insert(*write.family, record, write.hash, puts_, ticket->place);
    }
  }
  puts_.finish();
}

Result<> CommitPipeline::rotate_locked() {
  TRY(poison_.check());
  if (!buffer_.wal().file() || !buffer_.needs_flush()) return {};
  Result<Generation> frozen = buffer_.rotate(view_);
  if (!frozen) {
    store_.close_cached_files();  // to free descriptors for the next attempt
    return fail(frozen.error());
  }
  frozen->last_seq = last_seq_;
  flusher_.submit(std::move(*frozen));
  return {};
}

Result<> CommitPipeline::write_deferred() {
  MutexLock lock(mutex_);
  return buffer_.wal().write_deferred();
}

Result<> CommitPipeline::sync() {
  std::shared_ptr<LogFile> file;
  {
    MutexLock lock(mutex_);
    TRY(buffer_.wal().write_deferred());
    file = buffer_.wal().file();
  }
  // A file that has been closed is durable, or else the database is poisoned.
  return file ? file->sync_for_commits() : poison_.check();
}

Result<> CommitPipeline::rotate() {
  MutexLock lock(mutex_);
  return rotate_locked();
}

void CommitPipeline::close() {
  MutexLock lock(mutex_);
  (void)rotate_locked();  // what is not flushed stays in the log
  buffer_.wal().close();
}

}  // namespace kelbrant::rivize
