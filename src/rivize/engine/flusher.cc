#include "rivize/engine/flusher.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "rivize/table/table_writer.h"

namespace kelbrant::rivize {

Flusher::Flusher(const Options& options, LogContext& logs, Catalog& catalog, Snapshots& snapshots,
                 Compactor& compactor, Signal& room)
    : options_(options),
      logs_(logs),
      catalog_(catalog),
      snapshots_(snapshots),
      compactor_(compactor),
      room_(room) {}

void Flusher::start() {
  while (threads_.size() < std::max<uint64_t>(options_.flush_threads, 1)) {
    threads_.emplace_back("vesk-flush", [this] { run(); }, "spawn flush worker");
  }
}

void Flusher::stop() {
  {
    MutexLock lock(mutex_);
    stopping_ = true;
    work_.notify_all();
  }
  threads_.clear();
}

void Flusher::submit(Generation generation) {
  MutexLock lock(mutex_);
  queue_.push_back(std::move(generation));
  work_.notify_one();
}

Result<> Flusher::drain() {
  MutexLock lock(mutex_);
  const uint64_t submitted = started_ + queue_.size();
  while (finished_ < submitted) progress_.wait(mutex_);
  return last_outcome_;
}

void Flusher::run() {
  MutexLock lock(mutex_);
  while (true) {
    while (queue_.empty() && !stopping_) work_.wait(mutex_);
    if (queue_.empty()) return;
    Generation next = std::move(queue_.front());
    queue_.pop_front();
    const uint64_t number = started_++;
    Result<> outcome;
    {
      MutexUnlock unlock(mutex_);
      const Generation generation = std::move(next);  // its memtables are freed without the lock
      outcome = flush(generation, number);
    }
    last_outcome_ = std::move(outcome);
    ++finished_;
    progress_.notify_all();
  }
}

// Returns in the generation's turn, even after a failure, as `run` then ends the turn.
Result<> Flusher::flush(const Generation& generation, uint64_t number) {
  std::vector<FamilyEdit> edits;
  const Result<> written = write_tables(generation, edits);
  if (!written) {
    logs_.poison.set(options_.unified_memtable ? "unified flush" : "background flush",
                     written.error().message());
  }
  await_turn(number);

  if (halted_ || !written) {
    halted_ = true;
    for (const FamilyEdit& edit : edits) edit.tables.added.front()->discard();
    return logs_.poison.check();
  }
  if (const auto installed = catalog_.install(edits, generation.last_seq); !installed) {
    halted_ = true;  // the tables stay, as the MANIFEST on the disk may list them
    return installed;
  }
  generation.buffer->note_flushed();
  room_.raise();
  for (const FamilyEdit& edit : edits) compactor_.consider(*edit.family);
  flushed_logs_.insert(flushed_logs_.end(), generation.logs.begin(), generation.logs.end());
  return remove_logs();
}

// The next open would take one that stays for newer than the tables, or find the same damage in it.
// So it is reported, and whoever is next tries again.
Result<> Flusher::remove_logs() {
  Result<> outcome;
  std::set<std::string> dirs;
  std::erase_if(flushed_logs_, [&](const std::string& log) {
    const IoResult<> removed = options_.file_system->remove(log);
    if (removed) {
      dirs.insert(parent_dir(log));
    } else {
      outcome = fail(removed.error());
    }
    return removed.has_value();
  });
  for (const std::string& dir : dirs) TRY(logs_.sync_dir(dir));
  return outcome;
}

Result<> Flusher::write_tables(const Generation& generation, std::vector<FamilyEdit>& edits) {
  const Readers readers = snapshots_.readers();
  for (const auto& [family, memtable] : generation.memtables) {
    TableWriter writer = TRY(TableWriter::create(family->space, catalog_.next_table_id(), 0));
    TRY(memtable->for_each(readers, [&](const RecordRef& record, uint64_t kept_for) {
      return writer.add(record, kept_for);
    }));
    TableRef table = TRY(writer.finish(std::max<int64_t>(options_.clock->now_ns(), 0)));
    edits.push_back({family, {.added = {std::move(table)}}, memtable.get()});
  }
  return {};
}

void Flusher::await_turn(uint64_t number) {
  MutexLock lock(mutex_);
  while (finished_ != number) progress_.wait(mutex_);
}

}  // namespace kelbrant::rivize
