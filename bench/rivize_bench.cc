// rivize_bench DIR [ROWS]: the storage engine's operations per second, one line a workload.
//
// One family in the unified layout, no compression, a block cache of 512 MiB, one transaction for
// each commit, read or scan, and no sync except in `durable-*`. The first line is the disk's own
// rate of small synced appends, which bounds those.

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/core.h>

#include "base/env.h"
#include "base/files/file.h"
#include "base/random.h"
#include "base/testing/test.h"
#include "base/threads/thread.h"
#include "rivize/db.h"

namespace kelbrant::rivize {
namespace {

constexpr uint64_t kRowsPerGroup = 20;
constexpr size_t kGroupPrefixSize = 12;

uint64_t mix(uint64_t number) { return Random(number).next(); }

class Key {
 public:
  explicit Key(uint64_t row) : Key(mix(row / kRowsPerGroup), mix(row)) {}
  Key(uint64_t group, uint64_t member) {
    store_be<uint32_t>(&bytes_[0], 1);
    store_be(&bytes_[4], group);
    store_be(&bytes_[kGroupPrefixSize], member);
  }

  ByteView view() const { return as_view(bytes_); }
  ByteView prefix() const { return view().substr(0, kGroupPrefixSize); }

 private:
  std::array<uint8_t, 20> bytes_;
};

// Runs `work(thread)` on each thread; it returns how many operations it did.
template <typename Work>
void measure(std::string_view name, uint64_t threads, Work work) {
  std::atomic<uint64_t> operations = 0;
  const auto start = std::chrono::steady_clock::now();
  {
    std::vector<Thread> running;
    for (uint64_t thread = 0; thread < threads; ++thread) {
      running.emplace_back("bench", [&, thread] { operations += work(thread); });
    }
  }
  const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
  fmt::print("{:<12} {:>10.0f}\n", name, operations / elapsed.count());
  std::fflush(stdout);
}

void measure_bare_syncs(const std::string& path) {
  constexpr uint64_t kAppends = 2000;
  const Bytes frame(150, 'x');
  const auto file = must(FileSystem::real().open(path, OpenMode::kReplace));
  measure("fdatasync", 1, [&](uint64_t) {
    for (uint64_t count = 0; count < kAppends; ++count) {
      must(file->write_at(count * frame.size(), frame));
      must(file->sync_data());
    }
    return kAppends;
  });
  must(FileSystem::real().remove(path));
}

class Bench {
 public:
  Bench(std::string dir, uint64_t rows)
      : dir_(std::move(dir)),
        rows_(rows),
        next_new_row_(2 * rows),
        db_(open(SyncMode::kNone)),
        family_(must(db_.create_column_families({{"rows", {}}})).front()) {}

  void run() {
    fill("fill-batch", rows_, 100, 1000);
    fill("commit-1", rows_ / 10, 100, 1);  // this leaves a third of the rows unwritten
    commit("commit-8", 8, rows_ / 4);
    reopen(SyncMode::kFull);
    commit("durable-1", 1, rows_ / 400);
    commit("durable-8", 8, rows_ / 100);
    commit("durable-64", 64, rows_ / 20);
    reopen(SyncMode::kNone);
    must(db_.settle());
    get("get-hit-1", 1, rows_, 0);
    get("get-hit-8", 8, 4 * rows_, 0);
    get("get-miss-8", 8, 16 * rows_, rows_);
    scan_groups("scan-20-8", 8, rows_);
    scan_all("scan-all");
    fill("fill-1k", rows_ / 4, 1024, 100);
  }

 private:
  DB open(SyncMode mode) const {
    return must(DB::open({.path = dir_,
                          .unified_memtable = true,
                          .unified_sync_mode = mode,
                          .block_cache_bytes = 512 << 20}));
  }

  void reopen(SyncMode mode) {
    db_.close();
    db_ = open(mode);
    family_ = db_.get_column_family("rows");
  }

  template <typename Work>
  void line(std::string_view name, uint64_t threads, Work work) {
    measure(name, threads, work);
    ++line_;
  }

  // Every line, and every thread in it, draws other rows.
  uint64_t drawn_row(uint64_t thread, uint64_t count) const {
    return mix((line_ << 40) + (thread << 32) + count) % rows_;
  }

  void fill(std::string_view name, uint64_t puts, size_t value_size, uint64_t puts_per_commit) {
    const Bytes value(value_size, 'v');
    line(name, 1, [&](uint64_t thread) {
      for (uint64_t done = 0; done < puts;) {
        Txn txn = db_.begin();
        for (const uint64_t end = std::min(done + puts_per_commit, puts); done < end; ++done) {
          must(txn.put(*family_, Key(drawn_row(thread, done)).view(), value));
        }
        must(txn.commit());
      }
      return puts;
    });
  }

  void commit(std::string_view name, uint64_t threads, uint64_t commits) {
    const Bytes value(100, 'v');
    const uint64_t each = commits / threads + 1;
    line(name, threads, [&](uint64_t thread) {
      for (uint64_t count = 0; count < each; ++count) {
        Txn txn = db_.begin();
        must(txn.put(*family_, Key(next_new_row_ + thread * each + count).view(), value));
        must(txn.commit());
      }
      return each;
    });
    next_new_row_ += threads * each;
  }

  // Nothing is written from row `ROWS` up to twice that.
  void get(std::string_view name, uint64_t threads, uint64_t reads, uint64_t first_row) {
    line(name, threads, [&](uint64_t thread) {
      const uint64_t each = reads / threads;
      uint64_t found = 0;
      for (uint64_t count = 0; count < each; ++count) {
        const Key key(first_row + drawn_row(thread, count));
        found += must(db_.begin().find(*family_, key.view())).has_value();
      }
      INVARIANT(first_row == 0 ? found > each / 2 : found == 0, "reads find what was written");
      return each;
    });
  }

  void scan_groups(std::string_view name, uint64_t threads, uint64_t scans) {
    line(name, threads, [&](uint64_t thread) {
      const uint64_t each = scans / threads;
      uint64_t found = 0;
      for (uint64_t count = 0; count < each; ++count) {
        const uint64_t group = mix(drawn_row(thread, count) / kRowsPerGroup);
        found +=
            walk(db_.begin().new_iterator_bounded(*family_, Bound::included(Key(group, 0).prefix()),
                                                  Bound::excluded(Key(group + 1, 0).prefix())));
      }
      INVARIANT(found > each * kRowsPerGroup / 2, "scans find what was written");
      return each;
    });
  }

  void scan_all(std::string_view name) {
    line(name, 1, [&](uint64_t) { return walk(db_.begin().new_iterator(*family_)); });
  }

  static uint64_t walk(Iterator rows) {
    uint64_t count = 0;
    for (rows.seek_to_first(); rows.valid(); rows.next()) count += rows.value().back() == 'v';
    must(rows.status());
    return count;
  }

  const std::string dir_;
  const uint64_t rows_;
  uint64_t line_ = 0;
  uint64_t next_new_row_;
  DB db_;
  ColumnFamily* family_;
};

}  // namespace
}  // namespace kelbrant::rivize

int main(int argc, char** argv) {
  using namespace kelbrant;
  const auto rows = argc > 2 ? parse_decimal<uint64_t>(argv[2]) : 2'000'000;
  if (argc < 2 || !rows || *rows < 1000) {
    fmt::print(stderr, "usage: rivize_bench DIR [ROWS] (a new directory; at least 1000 rows)\n");
    return 2;
  }
  const std::string dir = argv[1];
  rivize::Bench bench(dir, *rows);
  rivize::measure_bare_syncs(dir + "/bare-appends");
  bench.run();
}
