#include "storage/logs/log_store.h"

#include <utility>

namespace kelbrant::storage {

rivize::Result<std::shared_ptr<LogStore>> LogStore::open(const std::string& dir,
                                                         const NodeLogOptions& options) {
  static constexpr Layout kLayout = {
      .index_family = "dbg_events",
      .detail_family = "dbg_payloads",
      .meta_family = "dbg_meta",
      .tier = Tier::kWarm,
      .detail_key = [](const Uuid16& id, uint64_t) { return Key::of(id); },
  };
  Opened opened = TRY(open_database(dir, kLayout, options));
  return std::shared_ptr<LogStore>(new LogStore(std::move(opened)));
}

rivize::Result<> LogStore::append_at(const std::vector<LogEntry>& entries) {
  Rows rows;
  rows.reserve(entries.size());
  for (const LogEntry& entry : entries) {
    rows.emplace_back(IndexRow{entry.seq, entry.ts_us, entry.id, entry.event}, entry.payload);
  }
  return append(rows);
}

rivize::Result<std::vector<LogRecord>> LogStore::scan_desc(std::optional<uint64_t> before,
                                                           size_t limit) const {
  const Key end = Key::of(before.value_or(0));
  rivize::Iterator rows = db_.begin().new_iterator_bounded(
      index_, {}, before ? rivize::Bound::excluded(end) : rivize::Bound{});

  std::vector<LogRecord> records;
  for (rows.seek_to_last(); rows.valid() && records.size() < limit; rows.prev()) {
    if (const auto row = IndexRow::parse(rows.key(), rows.value())) {
      records.push_back({row->seq, row->ts_us, row->id, Bytes(row->rest)});
    }
  }
  if (const auto status = rows.status(); !status) return fail(read_failure(status.error()));
  return records;
}

rivize::Result<std::optional<Bytes>> LogStore::payload(const Uuid16& id) const {
  rivize::Txn txn = db_.begin();
  const auto found = txn.find(details_, id.view());
  if (!found) return fail(read_failure(found.error()));
  return std::optional<Bytes>(*found);
}

}  // namespace kelbrant::storage
