#include "rivize/engine/commit_pipeline.h"

#include <algorithm>
#include <span>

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
  WriteBuffer* buffer = nullptr;  // which all of it goes to; null if there are several
  Ticket* earlier = nullptr;
  Result<> outcome;
  uint64_t round = 0;
  std::atomic<bool> done = false;

  // Set by `search_ahead`. The view keeps the memtable alive, so that no other gets its address.
  std::shared_ptr<const View> view;
  std::optional<Memtable::Place> place;
};

CommitPipeline::CommitPipeline(TableStore& store, Poison& poison, Signal& room, CurrentView& view,
                               Publisher& publisher, Flusher& flusher)
    : store_(store),
      poison_(poison),
      room_(room),
      view_(view),
      publisher_(publisher),
      flusher_(flusher) {}

void CommitPipeline::resume_after(uint64_t seq) {
  MutexLock lock(mutex_);
  last_seq_ = seq;
  publisher_.submit(seq, {});
}

Result<> CommitPipeline::commit(const Commit& commit) {
  Ticket ticket{.commit = commit};
  TRY(admit(ticket));
  if (leading_ && commit.writes.all().size() == 1) search_ahead(ticket);
  take_turn(ticket);
  // Waits after a conflict, too: a retry from before the winner is visible would fail again.
  const Result<> visible = publisher_.await(ticket.round);
  return ticket.outcome ? visible : ticket.outcome;
}

// Backpressure: waits while flushes or merges are far behind. Refuses what no frame can hold.
Result<> CommitPipeline::admit(Ticket& ticket) {
  const std::span<const FamilyRecord> writes = ticket.commit.writes.all();
  ticket.buffer = writes.front().family->buffer.get();
  uint64_t payload = 0;
  const ColumnFamily* slowest = nullptr;
  const WriteBuffer* admitted = nullptr;
  for (const FamilyRecord& write : writes) {
    const WriteBuffer* const buffer = write.family->buffer.get();
    if (buffer != ticket.buffer) ticket.buffer = nullptr;
    if (buffer != admitted)
      room_.await([&] { return !buffer->is_backlogged() || poison_.is_set(); });
    admitted = buffer;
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
    throttle_.wait(*slowest, static_cast<double>(payload) / slowest->buffer->write_buffer_size());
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
  const bool spins =
      ticket.commit.writes.all().front().family->buffer->sync_mode() != SyncMode::kFull;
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
    taken_.push_back(ticket);
  }
  std::ranges::reverse(taken_);
  // A group fails as a whole, but logs fail one by one. So those that share a log share a group.
  for (std::span<Ticket* const> rest = taken_; !rest.empty();) {
    const WriteBuffer* const buffer = rest.front()->buffer;
    size_t size = 1;
    while (buffer != nullptr && size < rest.size() && rest[size]->buffer == buffer) ++size;
    serve_group(rest.first(size));
    rest = rest.subspan(size);
  }
  for (Ticket* ticket : taken_) ticket->done = true;
  taken_.clear();
}

void CommitPipeline::serve_group(std::span<Ticket* const> group) {
  uint64_t next_seq = last_seq_ + 1;
  for (Ticket* ticket : group) {
    ticket->outcome = validate(ticket->commit);
    if (!ticket->outcome) continue;
    stage(*ticket, next_seq);
    next_seq += ticket->commit.writes.all().size();
    accepted_.push_back(ticket);
  }

  if (const Result<> written = write_staged()) {
    insert_accepted();
    const uint64_t round = publisher_.submit(last_seq_, staged_);
    for (Ticket* ticket : group) ticket->round = round;
  } else {
    for (Ticket* ticket : accepted_) ticket->outcome = written;
  }

  for (WriteBuffer* buffer : staged_) {
    buffer->clear_staged();
    // A rotation that fails has either poisoned, or is tried again after the next commit.
    if (buffer->is_full() && !buffer->is_backlogged()) (void)rotate_buffer(*buffer);
  }
  staged_.clear();
  accepted_.clear();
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

void CommitPipeline::stage(const Ticket& ticket, uint64_t first_seq) {
  const std::span<const FamilyRecord> writes = ticket.commit.writes.all();
  if (ticket.buffer != nullptr) {
    if (staged_.empty()) staged_.push_back(ticket.buffer);
    return ticket.buffer->stage(writes, first_seq);
  }
  for (const FamilyRecord& write : writes) {
    WriteBuffer* const buffer = write.family->buffer.get();
    if (std::ranges::count(staged_, buffer) != 0) continue;
    staged_.push_back(buffer);
    buffer->stage(writes, first_seq);
  }
}

Result<> CommitPipeline::write_staged() {
  const bool may_defer = std::ranges::all_of(
      accepted_, [](const Ticket* ticket) { return ticket->commit.deferrable; });
  for (WriteBuffer* buffer : staged_) {
    const Result<> written = buffer->write_staged(may_defer);
    if (written) continue;
    // Another log already holds a part of this commit. Its sequence numbers must not be used again.
    if (buffer != staged_.front()) poison_.set("multi-family commit", written.error().message());
    return written;
  }
  return {};
}

void CommitPipeline::insert_accepted() {
  for (const Ticket* ticket : accepted_) {
    for (const FamilyRecord& write : ticket->commit.writes.all()) {
      RecordRef record = write.record;
      record.seq = ++last_seq_;
      write.family->buffer->insert(*write.family, record, write.hash, puts_, ticket->place);
    }
  }
  puts_.finish();
}

Result<> CommitPipeline::rotate_buffer(WriteBuffer& buffer) {
  TRY(poison_.check());
  if (!buffer.wal().file() || !buffer.needs_flush()) return {};
  Result<Generation> frozen = buffer.rotate(view_);
  if (!frozen) {
    store_.close_cached_files();  // to free descriptors for the next attempt
    return fail(frozen.error());
  }
  frozen->last_seq = last_seq_;
  flusher_.submit(std::move(*frozen));
  return {};
}

Result<> CommitPipeline::write_deferred(std::span<WriteBuffer* const> buffers) {
  MutexLock lock(mutex_);
  for (WriteBuffer* buffer : buffers) TRY(buffer->wal().write_deferred());
  return {};
}

Result<> CommitPipeline::sync(std::span<WriteBuffer* const> buffers) {
  MutexLock lock(mutex_);
  for (WriteBuffer* buffer : buffers) {
    TRY(buffer->wal().write_deferred());
    // A file that has been closed is durable, or else the database is poisoned.
    const std::shared_ptr<LogFile> file = buffer->wal().file();
    MutexUnlock unlock(mutex_);
    TRY(file ? file->sync_for_commits() : poison_.check());
  }
  return {};
}

Result<> CommitPipeline::rotate(std::span<WriteBuffer* const> buffers) {
  MutexLock lock(mutex_);
  for (WriteBuffer* buffer : buffers) TRY(rotate_buffer(*buffer));
  return {};
}

void CommitPipeline::close(std::span<WriteBuffer* const> buffers) {
  MutexLock lock(mutex_);
  for (WriteBuffer* buffer : buffers) {
    (void)rotate_buffer(*buffer);  // what is not flushed stays in the log
    buffer->wal().close();
  }
}

}  // namespace kelbrant::rivize
