#include "storage/logs/mem_op_store.h"

#include <utility>

#include "storage/scan.h"

namespace kelbrant::storage {

rivize::Result<std::shared_ptr<MemOpStore>> MemOpStore::open(const std::string& dir,
                                                             const NodeLogOptions& options) {
  static constexpr Layout kLayout = {
      .index_family = "mop_index",
      .detail_family = "mop_trans",
      .meta_family = "mop_meta",
      .tier = Tier::kCold,
      .detail_key = [](const Uuid16& element, uint64_t seq) { return Key::of(element, seq); },
  };
  Opened opened = TRY(open_database(dir, kLayout, options));
  return std::shared_ptr<MemOpStore>(new MemOpStore(std::move(opened)));
}

rivize::Result<> MemOpStore::append_at(const std::vector<MemOpEntry>& entries) {
  std::vector<Key> details;
  details.reserve(entries.size());
  Rows rows;
  rows.reserve(entries.size());
  for (const auto& [seq, element, ts_us, record] : entries) {
    details.push_back(Key::of(static_cast<uint64_t>(ts_us), record));
    rows.emplace_back(IndexRow{seq, ts_us, element, {}}, details.back());
  }
  return append(rows);
}

rivize::Result<std::vector<MemOpRecord>> MemOpStore::trace(const Uuid16& element) const {
  rivize::Txn txn = db_.begin();
  std::vector<MemOpRecord> records;
  const auto scanned =
      scan_prefix(txn, details_, element.view(), [&](ByteView key, ByteView value) {
        if (key.size() != Uuid16::kSize + sizeof(uint64_t) || value.size() < sizeof(int64_t))
          return;
        records.push_back({load_be<uint64_t>(key.data() + Uuid16::kSize),
                           load_be<int64_t>(value.data()), Bytes(value.substr(sizeof(int64_t)))});
      });
  if (!scanned) return fail(read_failure(scanned.error()));
  return records;
}

}  // namespace kelbrant::storage
