// Exporting, importing and wiping a shard of a million rows: 20 bytes of key and 100 of value, half
// of it random, so that they compress about as records do.

#include "storage/snapshot.h"

#include <zstd.h>

#include "base/random.h"
#include "storage/key.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

constexpr uint32_t kShard = 1;
constexpr uint64_t kRows = 1'000'000;
constexpr size_t kRowInStream = 1 + 4 + 20 + 4 + 100;

// The rows are in table files, and none is cached.
std::shared_ptr<storage::Store> filled_store(const std::string& dir, uint64_t rows) {
  auto store = open_store(dir);
  Random random(1);
  for (uint64_t row = 0; row < rows;) {
    rivize::Txn txn = store->begin(rivize::IsolationLevel::kReadCommitted);
    for (const uint64_t end = row + 1000; row < end; ++row) {
      Bytes value;
      while (value.size() < 50) append_le(value, static_cast<uint16_t>(random.next()));
      value += "a summary with the words that most of them contain";
      const auto key = storage::Key::of(kShard, random.next(), row);
      or_die(txn.put((*store)[storage::Cf::kGNode], key, value));
    }
    or_die(txn.commit());
  }
  store.reset();
  return open_store(dir);
}

const Workload kExport("export-1m", [](const std::string& dir) {
  const auto store = filled_store(dir, kRows);
  Bytes stream;
  const double rate =
      per_second(kRows, [&] { stream = or_die(storage::export_shard(*store, kShard)); });

  Bytes plain(kRows * kRowInStream, 0);
  const size_t size = ZSTD_decompress(plain.data(), plain.size(), stream.data(), stream.size());
  INVARIANT(size == plain.size(), "the stream holds every row");
  Bytes again(ZSTD_compressBound(plain.size()), 0);
  const double zstd_rate = per_second(kRows, [&] {
    ZSTD_compress(again.data(), again.size(), plain.data(), plain.size(), ZSTD_CLEVEL_DEFAULT);
  });
  return Outcome{"rows", rate, "by zstd alone", zstd_rate, 0.7};
});

const Workload kImport("import-1m", [](const std::string& dir) {
  const Bytes stream = or_die(storage::export_shard(*filled_store(dir + "/source", kRows), kShard));
  const auto store = open_store(dir + "/target");
  const double rate =
      per_second(kRows, [&] { or_die(storage::import_shard(*store, kShard, stream)); });
  return Outcome{"rows", rate, "the reference's bulk puts", 436'000, 1};
});

double wiped_per_second(const std::string& dir, uint64_t rows) {
  const auto store = filled_store(dir, rows);
  return per_second(rows, [&] { or_die(storage::delete_shard(*store, kShard)); });
}

const Workload kWipe("wipe-1m", [](const std::string& dir) {
  return Outcome{"rows", wiped_per_second(dir + "/large", kRows), "of 100,000",
                 wiped_per_second(dir + "/small", kRows / 10), 0.8};
});

}  // namespace
}  // namespace kelbrant::bench
