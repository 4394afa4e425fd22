// Exporting, importing and wiping a shard of a million rows: 20 bytes of key and 100 of value, half
// of it random, so that they compress about as records do.

#include "storage/snapshot/snapshot.h"

#include <filesystem>

#include <zstd.h>

#include "base/random.h"
#include "storage/key.h"
#include "storage/testing/shard_image.h"
#include "workload.h"

namespace kelbrant::bench {
namespace {

constexpr uint32_t kShard = 1;
constexpr uint64_t kRows = 1'000'000;
constexpr size_t kRowInStream = 1 + 4 + 20 + 4 + 100;

// A new store whose rows are in table files, and larger than its cache if there are a million.
std::shared_ptr<storage::Store> filled_store(const std::string& dir, uint64_t rows) {
  std::filesystem::remove_all(dir);
  auto store = open_store(dir);
  Random random(1);
  for (uint64_t row = 0; row < rows;) {
    rivize::Txn txn = store->begin(rivize::IsolationLevel::kReadCommitted);
    for (const uint64_t end = row + 1000; row < end; ++row) {
      Bytes value;
      while (value.size() < 50) append_le(value, static_cast<uint16_t>(random.next()));
      value += "a summary with the words that most of them contain";
      const auto key = storage::Key::of(kShard, random.next(), row);
      must(txn.put((*store)[storage::Cf::kGNode], key, value));
    }
    must(txn.commit());
  }
  store.reset();
  return open_store(dir);
}

const Workload kExport("export-1m", [](const std::string& dir) {
  const auto store = filled_store(dir, kRows);
  const Bytes stream = must(storage::export_shard(*store, kShard));
  Bytes plain(kRows * kRowInStream, 0);
  const size_t size = ZSTD_decompress(plain.data(), plain.size(), stream.data(), stream.size());
  INVARIANT(size == plain.size(), "the stream holds every row");

  Bytes packed(ZSTD_compressBound(plain.size()), 0);
  const auto export_rows = [&] { must(storage::export_shard(*store, kShard)); };
  const auto compress_rows = [&] {
    ZSTD_compress(packed.data(), packed.size(), plain.data(), plain.size(), ZSTD_CLEVEL_DEFAULT);
  };
  const auto [rate, zstd_rate] = best_of(
      3, [&] { return per_second(kRows, export_rows); },
      [&] { return per_second(kRows, compress_rows); });
  return Outcome{"rows", rate, "by zstd alone", zstd_rate, 0.7};
});

const Workload kImport("import-1m", [](const std::string& dir) {
  const Bytes stream = must(storage::export_shard(*filled_store(dir + "/source", kRows), kShard));
  const auto store = open_store(dir + "/target");
  const double rate =
      per_second(kRows, [&] { must(storage::import_shard(*store, kShard, stream)); });
  return Outcome{"rows", rate, "the reference's bulk puts", 436'000, 1};
});

// Wiped rows a second. Wipes a million in all, so that small and large shards take about as long.
double wiped_per_second(const std::string& dir, uint64_t shard_rows) {
  double seconds = 0;
  for (uint64_t rows = 0; rows < kRows; rows += shard_rows) {
    const auto store = filled_store(dir, shard_rows);
    seconds += 1 / per_second(1, [&] { must(storage::delete_shard(*store, kShard)); });
  }
  return kRows / seconds;
}

const Workload kWipe("wipe-1m", [](const std::string& dir) {
  const auto [large, small] = best_of(
      3, [&] { return wiped_per_second(dir, kRows); },
      [&] { return wiped_per_second(dir, kRows / 10); });
  return Outcome{"rows", large, "in shards of 100,000", small, 0.8};
});

}  // namespace
}  // namespace kelbrant::bench
