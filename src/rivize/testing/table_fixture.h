// One column family's tables on a disk in memory, without a database around them: for the tests of
// tables, levels, compaction and the part mover.

#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "base/testing/manual_clock.h"
#include "base/testing/test.h"
#include "rivize/common/cursor.h"
#include "rivize/levels/level_host.h"
#include "rivize/levels/levels.h"
#include "rivize/options.h"

namespace kelbrant::rivize {

// A record that owns its bytes.
struct TestRow {
  Bytes key;
  uint64_t seq = 0;
  Bytes value;
  int64_t expiry = 0;
  bool tombstone = false;
  bool reserved = false;

  static TestRow deleted(Bytes key, uint64_t seq) {
    return {.key = std::move(key), .seq = seq, .tombstone = true};
  }
  static Result<TestRow> at(Cursor& cursor);

  bool operator==(const TestRow&) const = default;
};

std::ostream& operator<<(std::ostream& out, const TestRow& row);

using TestRows = std::vector<TestRow>;

// Keys "k00000" onwards from `first`, each with its own value of this size.
TestRows numbered_rows(size_t first, size_t count, uint64_t seq, size_t value_size = 100);

// Everything in the tables, in internal order.
Result<TestRows> scan(const Levels& levels);

// The key's newest version up to the snapshot, with that key.
Result<std::optional<TestRow>> look_up(const Levels& levels, ByteView key,
                                       uint64_t snapshot = kMaxSeq);

class TableFixture : public testing::Test, public LevelHost {
 protected:
  TableFixture();

  // Applies `options` and `config`; the tables stay, with cold caches.
  void reopen();

  // Writes a table and installs it.
  TableRef add_table(const TestRows& rows, uint32_t level = 0);
  Result<TableRef> write_table(const TestRows& rows, uint32_t level = 0);

  // Sorted.
  std::vector<std::string> files_in(const std::string& dir);
  Bytes content_of(const std::string& path);
  void overwrite(const std::string& path, ByteView content);

  std::shared_ptr<const Levels> levels() override { return current; }
  Readers readers() override { return {held, snapshot}; }
  Result<> install(const LevelEdit& edit) override;
  uint64_t next_table_id() override { return next_id++; }
  bool stopping() override { return stop; }

  const uint64_t seed = test_seed();
  ManualClock clock;
  FaultFileSystem disk{seed, clock};
  Options options;
  ColumnFamilyConfig config;
  TableSpace space;  // of the family "a", in "db/cf-a"

  std::shared_ptr<const Levels> current;
  std::vector<uint64_t> held;  // snapshots before that one
  uint64_t snapshot = kMaxSeq;
  std::atomic<uint64_t> next_id = 1;
  std::atomic<bool> stop = false;
};

}  // namespace kelbrant::rivize
