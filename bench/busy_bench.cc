// busy_bench DIR [MIB]: one shard store with a memory budget of 1 GiB, with one writer at full
// speed and two readers. Prints how fast the writer was, how long the slowest commit and reads
// took, and how much of the disk the store needed at most.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include <fmt/core.h>

#include "base/env.h"
#include "base/random.h"
#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "storage/keys.h"
#include "storage/store.h"

namespace kelbrant::storage {
namespace {

using Clock = std::chrono::steady_clock;

constexpr uint64_t kRowsPerCommit = 100;
constexpr size_t kValueSize = 1000;

Key key_of(uint64_t row) { return Key::of(1u, Random(row).next(), row); }

double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

uint64_t disk_bytes(const std::string& dir) {
  uint64_t bytes = 0;
  std::error_code gone;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(dir, gone)) {
    const uint64_t size = entry.is_regular_file(gone) ? entry.file_size(gone) : 0;
    if (!gone) bytes += size;
  }
  return bytes;
}

void print_waits(std::string_view name, std::vector<double>& waits) {
  std::ranges::sort(waits);
  fmt::print("{:<8} {:>9} median {:.3f} ms, 99 % {:.3f} ms, slowest {:.1f} ms\n", name,
             waits.size(), waits[waits.size() / 2], waits[waits.size() * 99 / 100], waits.back());
}

void run(const std::string& dir, uint64_t mebibytes) {
  const auto store = must(
      Store::open(dir, {.budget = MemoryBudget::from_ceiling(uint64_t{1} << 30, "benchmark")}));
  const uint64_t rows = (mebibytes << 20) / kValueSize;
  std::atomic<uint64_t> written = 0;
  std::atomic<uint64_t> most_bytes = 0;
  std::vector<double> commits;
  std::vector<double> reads[2];
  const Clock::time_point start = Clock::now();
  {
    std::vector<Thread> threads;
    for (std::vector<double>& waits : reads) {
      threads.emplace_back("reader", [&] {
        for (Random random(reinterpret_cast<uintptr_t>(&waits)); written < rows;) {
          if (written == 0) continue;
          const Key key = key_of(random.below(written));
          const Clock::time_point begin = Clock::now();
          INVARIANT(must(store->begin().find((*store)[Cf::kGNode], key)), "written rows are found");
          waits.push_back(milliseconds_since(begin));
        }
      });
    }
    threads.emplace_back("watcher", [&] {
      for (; written < rows; std::this_thread::sleep_for(std::chrono::milliseconds(50))) {
        most_bytes = std::max<uint64_t>(most_bytes, disk_bytes(dir));
      }
    });
    Random random(1);
    Bytes value(kValueSize, 0);
    while (written < rows) {
      rivize::Txn txn = store->begin();
      for (uint64_t row = written; row < written + kRowsPerCommit; ++row) {
        for (size_t at = 0; at + 8 <= value.size(); at += 8) store_be(&value[at], random.next());
        must(txn.put((*store)[Cf::kGNode], key_of(row), value));
      }
      const Clock::time_point begin = Clock::now();
      must(txn.commit());
      commits.push_back(milliseconds_since(begin));
      written += kRowsPerCommit;
    }
  }
  const double seconds = milliseconds_since(start) / 1000;
  fmt::print("{} MiB in {:.1f} s, {:.0f} MiB/s; at most {} MiB on the disk\n", mebibytes, seconds,
             mebibytes / seconds, most_bytes >> 20);
  print_waits("commits", commits);
  reads[0].insert(reads[0].end(), reads[1].begin(), reads[1].end());
  print_waits("reads", reads[0]);
}

}  // namespace
}  // namespace kelbrant::storage

int main(int argc, char** argv) {
  using namespace kelbrant;
  const auto mebibytes = argc > 2 ? parse_decimal<uint64_t>(argv[2]) : 2000;
  if (argc < 2 || !mebibytes || *mebibytes == 0) {
    fmt::print(stderr, "usage: busy_bench DIR [MIB] (a new directory)\n");
    return 2;
  }
  storage::run(argv[1], *mebibytes);
}
