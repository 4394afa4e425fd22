#include "rivize/table/table.h"

#include <algorithm>

#include <fmt/core.h>

#include "base/hash/hash.h"
#include "base/random.h"
#include "base/threads/thread.h"
#include "rivize/common/byte_reader.h"
#include "rivize/levels/run_cursor.h"
#include "rivize/table/table_index.h"
#include "rivize/table/table_writer.h"
#include "rivize/testing/table_fixture.h"

namespace kelbrant::rivize {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::string_view kCorrupt = "corruption: sst: corruption detected";
const std::string kKlog = "db/cf-a/1.klog";
const std::string kVlog = "db/cf-a/1.vlog";

// The types of the nodes of a tree.
constexpr uint8_t kInnerNode = 0x00;
constexpr uint8_t kLeafNode = 0x01;

// Puts a table's file together by hand, in forms that the writer does not produce.
struct HandMadeTable {
  Extent add_block(ByteView body) {
    const uint64_t offset = file.size();
    Bytes buffer;
    must(append_frame(file, Compression::kNone, body, buffer));
    return {offset, file.size() - offset};
  }

  static Bytes numbers(std::initializer_list<uint64_t> values) {
    Bytes out;
    for (const uint64_t value : values) append_varint(out, value);
    return out;
  }

  Bytes finish(Footer footer) {
    footer.append_to(file);
    return file;
  }

  Bytes file;
};

class TableTest : public TableFixture {
 protected:
  // Makes these bytes the only table, listed as its footer tells.
  void adopt(ByteView klog, Bytes largest = "k") {
    const auto footer = klog.size() < Footer::kSize ? Footer() : footer_of(klog);
    overwrite(kKlog, klog);
    current = Levels::load(space, {{.id = 1,
                                    .entries = footer.entries,
                                    .max_seq = footer.max_seq,
                                    .klog_bytes = klog.size(),
                                    .vlog_bytes = content_of(kVlog).size(),
                                    .smallest = "a",
                                    .largest = footer.entries == 0 ? "" : std::move(largest)}});
  }

  Footer footer_of(ByteView klog) {
    return Footer::decode(klog.substr(klog.size() - Footer::kSize)).value_or(Footer());
  }

  Bytes block_at(ByteView klog, Extent extent) {
    Bytes buffer;
    return Bytes(must(read_frame(klog.substr(extent.offset, extent.size), buffer)));
  }
};

TEST_F(TableTest, OneRowHasItsKnownBytes) {
  const TableRef table = add_table({{"k", 1, "v"}});
  const Bytes klog = content_of(kKlog);
  EXPECT_EQ(klog.size(), 1361u);
  EXPECT_EQ(crc32(klog), 0x435c9ff5u);
  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("1.klog"));
  EXPECT_EQ(table->meta(), (SstMeta{.id = 1,
                                    .entries = 1,
                                    .max_seq = 1,
                                    .klog_bytes = 1361,
                                    .smallest = "k",
                                    .largest = "k",
                                    .created_ns = clock.now_ns()}));
}

TEST_F(TableTest, IsDurableWhenFinished) {
  must(write_table(numbered_rows(0, 10, 1, 600)));
  const auto after = disk.copy_after_power_cut(PowerLoss::kEverything);
  for (const std::string& path : {kKlog, kVlog}) {
    EXPECT_EQ(must(after->read_file(path, 1 << 20)), content_of(path));
  }
}

TEST_F(TableTest, AFailedWriterReportsItAndLeavesNoFile) {
  for (uint64_t n = 1;; ++n) {
    const uint64_t failures = disk.injected_failures();
    disk.fail_nth(n);
    const Result<TableRef> table = write_table(numbered_rows(0, 500, 1, 600));
    disk.stop_failing();
    if (disk.injected_failures() == failures) break;
    ASSERT_EQ(error_text(table), "io error: Input/output error") << n;
    ASSERT_THAT(files_in("db/cf-a"), IsEmpty()) << n;
  }
}

TEST_F(TableTest, ValuesSpillFromTheThresholdOn) {
  const TestRows rows = {{"a", 1, Bytes(511, 'a')},
                         {"b", 2, Bytes(512, 'b'), -1, false, true},
                         {"c", 3, Bytes(600, 'c'), 0, true},
                         {"d", 4, Bytes(700, 'd')}};
  EXPECT_EQ(add_table(rows)->meta().vlog_bytes, 9 + 512 + 9 + 700u);
  EXPECT_EQ(content_of(kVlog).substr(4, 6), hex_bytes("00 00020000 62"));
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(TableTest, BlocksEndWithTheirRestartPoints) {
  add_table(numbered_rows(0, 20, 1, 10));  // 20 bytes an entry
  const Bytes klog = content_of(kKlog);
  EXPECT_EQ(block_at(klog, {0, klog.size()}).substr(400),
            hex_bytes("00000000 a0000000 40010000 03000000"));
}

TEST_F(TableTest, SeparatorsAreShortenedWhereThatKeepsTheOrder) {
  config.vlog_threshold = 1 << 20;  // so each row below fills a block
  const struct {
    std::string comparator;
    Bytes last, next, separator;
    uint64_t seq;
  } cases[] = {
      {"memcmp", "abcdef", "abz", "abd", 0}, {"memcmp", "abc", "abd", "abc", 9},
      {"memcmp", "abcx", "abda", "abd", 0},  {"memcmp", "ab", "abc", "ab", 9},
      {"memcmp", "same", "same", "same", 9}, {"uint64", "abcdef", "abz", "abcdef", 9},
  };
  for (const auto& c : cases) {
    config.comparator = c.comparator;
    reopen();
    const Bytes klog = content_of(
        must(write_table({{c.last, 9, Bytes(4096, 'v')}, {c.next, 5, "v"}}))->files().klog);
    const Bytes index = block_at(klog, footer_of(klog).index);
    ByteReader in(index);
    EXPECT_EQ(in.sized(), c.last);
    EXPECT_EQ(in.varint(), 2u);
    EXPECT_EQ(in.sized(), c.separator);
    EXPECT_EQ(in.varint(), c.seq) << c.last;
  }
}

TEST_F(TableTest, CompressionFollowsTheLongestRuleThenTheLevel) {
  config.compression_per_level = {Compression::kNone, Compression::kLz4};
  config.compression_rules = {
      {"ab", Compression::kSnappy}, {"a", Compression::kDeflate}, {"ab", Compression::kZstd}};
  reopen();
  const Bytes value(300, 'v');
  const TableRef table =
      add_table({{"aa", 1, value}, {"abc", 1, value}, {"ac", 1, value}, {"b", 1, value}}, 3);
  const Bytes klog = content_of(kKlog);
  Pin pin;
  const TableIndex& index = *must(table->index(pin));
  std::vector<int> algorithms;
  for (size_t i = 0; i < index.block_count(); ++i)
    algorithms.push_back(klog[index.extent(i).offset]);
  EXPECT_THAT(algorithms, ElementsAre(5, 3, 5, 2));
}

TEST_F(TableTest, ATreeIndexHas256ChildrenANode) {
  config.btree_index = true;
  config.vlog_threshold = 1 << 20;
  config.compression = Compression::kLz4;
  const Bytes value(4096, 'v');  // fills a block
  for (const auto& [blocks, root_children] : {std::pair(256u, 1u), {257, 2}, {256 * 256 + 1, 2}}) {
    reopen();
    TableWriter writer = must(TableWriter::create(space, 1, 0));
    for (const TestRow& row : numbered_rows(0, blocks, 1, 0)) must(writer.add({row.key, value, 1}));
    const TableRef table = must(writer.finish({}));

    const Bytes klog = content_of(kKlog);
    const Bytes root = block_at(klog, footer_of(klog).index);
    ByteReader in(root);
    EXPECT_EQ(in.fixed<uint8_t>(), kInnerNode);
    EXPECT_EQ(in.sized(), "k00000");
    EXPECT_EQ(in.varint(), root_children);
    Pin pin;
    EXPECT_EQ(must(table->index(pin))->block_count(), blocks);
  }
}

TEST_F(TableTest, AnEmptyTableHoldsNothing) {
  for (const bool btree : {false, true}) {
    config.btree_index = btree;
    reopen();
    add_table({});
  }
  EXPECT_THAT(must(scan(*current)), IsEmpty());
  EXPECT_EQ(must(look_up(*current, "")), std::nullopt);
}

TEST_F(TableTest, ReadsTheOlderForms) {
  // No restart points, a value log without lengths, a filter without a hash id, a leaf as the root.
  Bytes vlog;
  append_le(vlog, crc32("spilled"));
  overwrite(kVlog, vlog + "spilled");
  HandMadeTable table;
  Bytes entries;
  append_record(entries, {"a", "inline", 7});
  append_spilled_record(entries, {"b", "spilled", 8}, 0);
  const Extent data = table.add_block(entries);

  // 64 bits and one probe, so the bit of a key is the low 6 bits of its hash.
  Bytes filter = table.numbers({64, 1});
  const auto bit = [](char key) {
    return uint64_t{1} << ((0x14650FB0739D0383u ^ key) * 0x100000001B3 % 64);
  };
  append_le(filter, bit('a') | bit('b'));
  const Extent bloom = table.add_block(filter);
  const Extent root =
      table.add_block(table.numbers({kLeafNode, 1, 'a', 1, 1, 'b', 8, 0, data.size}));
  adopt(table.finish({root, bloom, 2, 8, Footer::kHasBloom | Footer::kBtreeIndex}), "b");

  const TestRows rows = {{"a", 7, "inline"}, {"b", 8, "spilled"}};
  EXPECT_EQ(must(scan(*current)), rows);
  for (const TestRow& row : rows) EXPECT_EQ(must(look_up(*current, row.key)), row);

  overwrite(kVlog, vlog + "spoiled");
  reopen();
  EXPECT_EQ(error_text(look_up(*current, "b")), kCorrupt);
}

TEST_F(TableTest, RefusesForgedStructuresWithValidChecksums) {
  constexpr uint64_t kHuge = uint64_t{1} << 62;
  constexpr uint8_t kFlags = Footer::kFullValueHeaders;
  using Table = HandMadeTable;
  const auto with_index = [](ByteView entries, uint8_t flags, auto index) {
    Table table;
    const Extent data = table.add_block(entries);
    return table.finish({.index = table.add_block(index(data)), .entries = 1, .flags = flags});
  };
  const auto with_data = [&](ByteView entries, uint8_t flags = Footer::kFullValueHeaders) {
    return with_index(entries, flags,
                      [](Extent data) { return Table::numbers({0, 1, 1, 'k', 1, 0, data.size}); });
  };
  const auto with_tree = [](int levels, int children) {
    Table table;
    Extent node = table.add_block(Table::numbers({kLeafNode, 0}));
    for (int level = 1; level <= levels; ++level) {
      Bytes body = level < levels ? Table::numbers({kInnerNode}) : Table::numbers({kInnerNode, 0});
      append_varint(body, children);
      for (int i = 0; i < children; ++i) body += Table::numbers({0, node.offset, node.size});
      node = table.add_block(body);
    }
    return table.finish({.index = node, .flags = Footer::kBtreeIndex});
  };
  const auto with_unindexed_block = [](ByteView entries) {
    Table table;
    const Extent data = table.add_block(entries);
    table.add_block(entries);
    const Extent bloom = table.add_block(Table::numbers({0, 0}));
    const Extent index = table.add_block(Table::numbers({0, 1, 1, 'k', 1, 0, data.size}));
    return table.finish({index, bloom, 2, 1, Footer::kHasBloom});
  };
  const auto spilled = [](uint64_t size, uint64_t offset) {
    Bytes entry = Table::numbers({kSpilledFlag, 1, size, 1, 'k'});
    append_le(entry, offset);
    return entry;
  };
  Bytes vlog;
  Bytes buffer;
  must(append_value_record(vlog, Compression::kZstd, Bytes(1000, 'v'), buffer));
  overwrite(kVlog, vlog);
  const Bytes row = Table::numbers({0, 1, 1, 1, 'k', 'v'});

  for (const Bytes& sound : {with_data(row), with_data(spilled(1000, 0)), with_tree(3, 1)}) {
    adopt(sound);
    ASSERT_OK(scan(*current));
  }
  const std::string_view malformed = "corruption: sst: malformed entry";
  const struct {
    std::string_view name;
    Bytes klog;
    std::string_view error = kCorrupt;
  } cases[] = {
      {"shorter than a footer", with_data(row).substr(0, 63)},
      {"index beyond the file", Table().finish({.index = {0, kHuge}})},
      {"index that wraps around", Table().finish({.index = {~uint64_t{0}, 2}})},
      {"filter beyond the file", Table().finish({.bloom = {0, kHuge}, .flags = Footer::kHasBloom})},
      {"index without a count",
       with_index(row, kFlags, [](Extent) { return Table::numbers({0}); })},
      {"endless index", with_index(row, kFlags, [](Extent) { return Table::numbers({0, kHuge}); })},
      {"block beyond the file",
       with_index(row, kFlags, [](Extent) { return Table::numbers({0, 1, 1, 'k', 1, 0, kHuge}); })},
      {"node that is its own child",
       with_index(
           row, Footer::kBtreeIndex,
           [](Extent data) { return Table::numbers({kInnerNode, 0, 1, 0, data.size, 19}); })},
      {"tree deeper than a stack", with_tree(100'000, 1)},
      {"tree of shared nodes", with_tree(12, 100)},
      {"block that the index lacks", with_unindexed_block(row)},
      {"empty block", with_data("")},
      {"more restart points than bytes", with_data(row + "\xff\xff\xff\xff", Footer::kHasRestarts)},
      {"entry taken for restart points",
       with_data(row + Table::numbers({0, 1, 7, 1, 'l', 9, 9, 9, 2, 0, 0, 0}),
                 Footer::kHasRestarts)},
      {"key beyond the block", with_data(Table::numbers({0, kHuge, 1, 1, 'k'})), malformed},
      {"sizes that wrap around", with_data(Table::numbers({0, 1, ~uint64_t{0}, 1, 'k'})),
       malformed},
      {"offset cut off", with_data(spilled(1000, 0).substr(0, 13)), malformed},
      {"value beyond the log", with_data(spilled(1000, ~uint64_t{0} - 3))},
      {"value of another size", with_data(spilled(kHuge, 0))},
      {"old value beyond the log", with_data(spilled(kHuge, 0), 0)},
      {"unknown flag", with_data(row, Footer::kKnownFlags + 1)},
  };
  for (const auto& c : cases) {
    adopt(c.klog);
    EXPECT_EQ(error_text(scan(*current)), c.error) << c.name;
  }
}

TEST_F(TableTest, AnyDamagedByteGivesAnErrorOrTheRightAnswer) {
  config.bloom_fp_rate = 0.9;  // a small filter
  config.vlog_threshold = 50;
  config.compression_rules = {{"b", Compression::kSnappy},
                              {"c", Compression::kLz4},
                              {"d", Compression::kZstd},
                              {"e", Compression::kDeflate}};
  TestRows rows;
  for (const Bytes prefix : {"a", "b", "c", "d", "e"}) {
    rows.push_back({prefix + "1", 300, Bytes(49, 'i'), 77});
    rows.push_back({prefix + "2", 2, Bytes(60, 's')});
    rows.push_back(TestRow::deleted(prefix + "3", 3));
  }
  std::vector<std::string> reported;
  options.on_damaged_file = [&](const std::string& path, const Error&) {
    reported.push_back(path);
  };
  const auto expect_sound = [&](const std::string& what) {
    reported.clear();
    reopen();
    const Result<TestRows> all = scan(*current);
    ASSERT_TRUE(!all || *all == rows) << what;
    for (const TestRow& row : rows) {
      const auto found = look_up(*current, row.key);
      ASSERT_TRUE(!found || *found == row) << what;
    }
    // Once, however many reads have failed.
    ASSERT_TRUE(all || reported.size() == 1) << what;
  };
  for (const bool btree : {false, true}) {
    config.btree_index = btree;
    current.reset();
    reopen();
    const TableFiles files = add_table(rows)->files();
    for (const std::string& path : {files.klog, files.vlog}) {
      const Bytes whole = content_of(path);
      for (size_t at = 0; at < whole.size() && !HasFailure(); ++at) {
        for (const int mask : {1, 2, 4, 8, 16, 32, 64, 128, 255}) {
          Bytes damaged = whole;
          damaged[at] ^= mask;
          overwrite(path, damaged);
          expect_sound(fmt::format("{} byte {} xor {}", path, at, mask));
        }
        overwrite(path, whole.substr(0, at));
        expect_sound(fmt::format("{} cut at {}", path, at));
      }
      overwrite(path, whole);
    }
  }
}

// As after a mixed-up restore. All that is in it is sound, but for another table.
TEST_F(TableTest, AFileOfAnotherTableIsDamage) {
  std::vector<std::string> reported;
  options.on_damaged_file = [&](const std::string& path, const Error&) {
    reported.push_back(path);
  };
  const TestRow row{"k", 5, Bytes(600, 'v')};
  const TestRows others[] = {
      {{"l", 5, row.value}}, {{"k", 6, row.value}}, {{"k", 5, "v"}}, {row, {"k", 4, row.value}}};
  for (const TestRows& other : others) {
    current.reset();
    reopen();
    const TableFiles mine = add_table({row})->files();
    const TableFiles theirs = must(write_table(other))->files();
    overwrite(mine.klog, content_of(theirs.klog));
    reported.clear();
    reopen();
    EXPECT_EQ(error_text(look_up(*current, "k")), kCorrupt);
    EXPECT_THAT(reported, ElementsAre(mine.klog));
  }
  // The key file does not know its value log, but how long that has to be.
  current.reset();
  reopen();
  const TableFiles mine = add_table({row, {"l", 6, row.value}})->files();
  overwrite(mine.vlog, content_of(must(write_table({row}))->files().vlog));
  reopen();
  EXPECT_EQ(error_text(look_up(*current, "k")), kCorrupt);
}

TEST_F(TableTest, ReadsAgainWhatMayBeSoundOnTheDisk) {
  options.on_damaged_file = [](const std::string& path, const Error&) { ADD_FAILURE() << path; };
  reopen();
  const TestRows rows = numbered_rows(0, 100, 1, 10'000);
  const TableFiles files = add_table(rows)->files();
  for (const std::string& path : {files.klog, files.vlog}) {
    reopen();
    disk.fail_once(FaultFileSystem::on(FileOp::kRead, path));
    EXPECT_EQ(must(scan(*current)), rows) << path;
  }
  EXPECT_EQ(disk.injected_failures(), 2);
}

TEST_F(TableTest, CachedReadsAndFilteredMissesTouchNoFile) {
  add_table(numbered_rows(0, 20'000, 1, 10));
  must(scan(*current));
  const uint64_t operations = disk.operations();
  const uint64_t misses = space.store->block_cache_misses();
  EXPECT_GT(misses, 90u);

  for (const TestRow& row : numbered_rows(0, 20'000, 1, 10)) {
    ASSERT_EQ(must(look_up(*current, row.key)), row);
    ASSERT_EQ(must(look_up(*current, row.key + "x")), std::nullopt);
  }
  EXPECT_EQ(disk.operations(), operations);
  EXPECT_EQ(space.store->block_cache_misses(), misses);
  // One in a hundred absent keys passes the filter.
  EXPECT_NEAR(space.store->block_cache_hits(), 20'200, 100);
}

TEST_F(TableTest, DescriptorsStayWithinTheirCacheAndGiveWayWhenNoneIsLeft) {
  options.file_cache_capacity = 4;
  reopen();
  const TestRows rows = numbered_rows(0, 12, 1, 600);
  for (const TestRow& row : rows) add_table({row}, 1);
  EXPECT_EQ(must(scan(*current)), rows);
  EXPECT_EQ(disk.open_files(), 4u);

  disk.set_open_file_limit(2);
  EXPECT_EQ(must(scan(*current)), rows);
  space.store->close();
  EXPECT_EQ(disk.open_files(), 0u);
}

TEST_F(TableTest, CachedDescriptorsGiveWayToANewTable) {
  for (const TestRow& row : numbered_rows(0, 4, 1)) add_table({row}, 1);
  for (const uint64_t free : {0, 1}) {  // for the key file, and for the value log
    disk.set_open_file_limit(FaultFileSystem::kUnlimited);
    reopen();
    must(scan(*current));
    disk.set_open_file_limit(disk.open_files() + free);
    EXPECT_OK(write_table(numbered_rows(0, 1, 2, 600)));
  }
}

TEST_F(TableTest, ReadersGetTheirRowsWhileAllCachesEvict) {
  options.block_cache_bytes = 20;
  options.table_cache_capacity = 0;
  options.file_cache_capacity = 0;
  reopen();
  TestRows rows;
  for (size_t table = 0; table < 3; ++table) {
    const TestRows part = numbered_rows(table * 400, 400, 1, table == 1 ? 600 : 200);
    add_table(part, 1);
    rows.insert(rows.end(), part.begin(), part.end());
  }
  std::vector<Thread> readers;
  for (uint64_t reader = 0; reader < 4; ++reader) {
    readers.emplace_back("reader", [&, reader] {
      Random random(seed + reader);
      for (int i = 0; i < 2000; ++i) {
        const TestRow& row = rows[random.below(rows.size())];
        ASSERT_EQ(must(look_up(*current, row.key)), row);
        if (i % 200 == 0) {
          ASSERT_EQ(must(scan(*current)), rows);
        }
      }
    });
  }
}

}  // namespace
}  // namespace kelbrant::rivize
