#include "storage/store.h"

#include <chrono>
#include <cstdlib>
#include <map>
#include <vector>

#include <fmt/core.h>

#include "base/env.h"
#include "base/random.h"
#include "base/testing/child_process.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "storage/keys.h"
#include "storage/testing/test_store.h"

namespace kelbrant::storage {
namespace {

using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

// The database of a closed store.
rivize::DB open_database(const std::string& dir) {
  return must(
      rivize::DB::open(database_options(dir, rivize::SyncMode::kNone, 0, FileSystem::real())));
}

std::string stderr_of_open(const std::string& dir, const StoreOptions& options) {
  CaptureStderr();
  must(Store::open(dir, options));
  return GetCapturedStderr();
}

constexpr Cf kCounterFamilies[] = {Cf::kGNode, Cf::kTPost, Cf::kEnrichment, Cf::kSMeta};

// The counter, after checking that all four families hold the same, and every value before it.
uint64_t agreed_counter(const Store& store) {
  const ShardRows rows = shard_rows(store, 1);
  const uint64_t counter = rows.size() / std::size(kCounterFamilies);
  ShardRows expected;
  for (const Cf family : kCounterFamilies) {
    for (uint64_t value = 1; value <= counter; ++value) {
      expected[{family, keys::outbox_key(1, value).to_bytes()}] = std::to_string(value);
    }
  }
  EXPECT_TRUE(rows == expected) << "the families disagree at about " << counter;
  return counter;
}

std::shared_ptr<Store> open_with_small_buffers(const std::string& dir) {
  StoreOptions options = test_store_options();
  options.write_buffer_bytes = 32 << 10;
  return must(Store::open(dir, options));
}

CHILD_MAIN(commit_counter) {
  const auto store = open_with_small_buffers(args[0]);
  for (uint64_t value = *parse_decimal(args[1]) + 1;; ++value) {
    rivize::Txn txn = store->begin();
    for (const Cf family : kCounterFamilies) {
      must(txn.put((*store)[family], keys::outbox_key(1, value), std::to_string(value)));
    }
    must(txn.commit());
    report_line(std::to_string(value));
  }
}

TEST(Store, KeepsEveryAcknowledgedCommitWholeWhenKilled) {
  Random random(test_seed());
  const TempDir dir;
  uint64_t counter = 0;
  for (int round = 0; round < 15; ++round) {
    ChildProcess child =
        ChildProcess::call("commit_counter", {dir.path(), std::to_string(counter)});
    std::string acknowledged;
    for (uint64_t i = random.between(1, 400); i > 0; --i) acknowledged = child.read_line().value();
    ASSERT_EQ(child.kill(), 137);
    while (const auto line = child.read_line()) acknowledged = *line;

    counter = agreed_counter(*open_with_small_buffers(dir.path()));
    ASSERT_GE(counter, *parse_decimal(acknowledged));
  }
}

TEST(Store, RefusesOneWithRowsOfAnotherFormat) {
  const std::pair<std::optional<uint32_t>, std::string> cases[] = {
      {std::nullopt, "an earlier"}, {kRowFormat - 1, "an earlier"}, {kRowFormat + 1, "a later"}};
  for (const auto& [format, age] : cases) {
    const TempDir dir;
    must(Store::open(dir.path(), test_store_options()));
    must(Store::open(dir.path(), test_store_options()));
    {
      const rivize::DB db = open_database(dir.path());
      rivize::Txn txn = db.begin();
      rivize::ColumnFamily& meta = *db.get_column_family("s_meta");
      must(txn.put(*db.get_column_family("g_node"), keys::node_key(1, {}), "row"));
      must(format ? txn.put(meta, keys::format_key(), Key::of(*format))
                  : txn.remove(meta, keys::format_key()));
      must(txn.commit());
    }
    EXPECT_EQ(error_text(Store::open(dir.path(), test_store_options())),
              "invalid database: " + age +
                  " version filled this store, with rows of another format. Go on with that one");
    EXPECT_FALSE(is_damaged(dir.path()));
  }
}

// The first attempt converts its logs.
TEST(Store, RefusesAnOlderOneEachTime) {
  const TempDir dir;
  {
    rivize::DB db = must(rivize::DB::open({.path = dir.path()}));
    const auto families = must(db.create_column_families({{"s_meta", {}}, {"g_node", {}}}));
    rivize::Txn txn = db.begin();
    must(txn.put(*families[1], keys::node_key(1, {}), "row"));
    must(txn.commit());
  }
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_THAT(error_text(Store::open(dir.path(), test_store_options())),
                HasSubstr("an earlier version filled this store"));
  }
}

CHILD_MAIN(open_with_the_process_budget) {
  must(Store::open(args[0]));
  const StoreOptions defaults;
  report_line(std::to_string(defaults.budget.shared_write_buffer(defaults.stores_on_node)));
}

TEST(Store, GivesNewFamiliesTheirShareOfTheBudget) {
  const TempDir dir;
  const ScopedEnv bytes("KELBRANT_MEMORY_BUDGET_BYTES", "4294967296");
  const ScopedEnv fraction("KELBRANT_MEMORY_BUDGET_FRACTION", nullptr);
  const ScopedEnv no_fsync("KELBRANT_UNSAFE_NO_FSYNC", nullptr);
  ChildProcess child = ChildProcess::call("open_with_the_process_budget", {dir.path()});
  EXPECT_EQ(child.read_line(), "82831512");
  ASSERT_EQ(child.wait(), 0);

  const rivize::DB db = open_database(dir.path());
  std::map<std::pair<uint64_t, uint32_t>, std::string> families_by_size;
  for (const Family& family : kFamilies) {
    const rivize::ColumnFamilyConfig config = must(db.column_family_config(family.name));
    EXPECT_EQ(config.sync_mode, rivize::SyncMode::kInterval);
    EXPECT_EQ(config.sync_interval, std::chrono::milliseconds(200));
    families_by_size[{config.write_buffer_size, config.max_immutable_memtables}] +=
        fmt::format("{}={} ", std::to_underlying(family.id), family.name);
  }
  const decltype(families_by_size) expected = {
      {{8'662'118, 6},
       "0=g_node 1=g_edge 2=g_out 3=g_in 6=v_vec 7=s_outbox 8=s_meta 11=t_post 13=v_log 14=v_hnsw "
       "15=enrichment 16=session_buffer 31=g_edge_incidence 32=enrich_pending "},
      {{3'031'741, 4},
       "4=x_label 5=x_range 9=s_dedup 10=m_state 12=t_stat 19=d_docid 20=stats 21=ref_index "
       "22=dream_jobs 34=x_group "},
      {{2'097'152, 2},
       "17=challenges 18=delegations 23=coherence 24=p_trans 25=context_manifest 26=p_trans_m "
       "27=p_coact 28=fusion_w 29=trig_subs 30=ord_tree 33=pack_index "},
  };
  EXPECT_EQ(families_by_size, expected);
}

TEST(Store, FlushesWhenItsShareOfTheSharedBufferIsFull) {
  StoreOptions options = test_store_options();
  options.stores_on_node = 1000;
  const TestStore store(options);
  for (uint64_t i = 0; i < 30; ++i)
    store.put(Cf::kGNode, keys::outbox_key(1, i), Bytes(100'000, 'v'));
  EXPECT_TRUE(eventually([&] { return store->db_stats().tables > 0; }));
}

TEST(Store, SharesTheMemoryOfTheNodeWithItsOtherShards) {
  StoreOptions options = test_store_options();
  const uint64_t budget = options.budget.budget_bytes;
  for (const auto& [stores, share] : {std::pair(1U, budget), {2U, budget}, {5U, budget / 4}}) {
    options.stores_on_node = stores;
    EXPECT_EQ(TestStore(options)->memory_share(), share);
  }
}

TEST(Store, WarnsWhenTheBudgetHasChangedSinceItsCreation) {
  const TempDir dir;
  StoreOptions options = test_store_options();
  EXPECT_EQ(stderr_of_open(dir.path(), options), "");
  EXPECT_EQ(stderr_of_open(dir.path(), options), "");

  options.budget = MemoryBudget::from_ceiling(uint64_t{2} << 30, "test");
  EXPECT_EQ(stderr_of_open(dir.path(), options),
            "memory budget: 24 column families carry a persisted config that deviates from the "
            "current budget (e.g. g_node: write buffer 8 MiB persisted vs 4 MiB budgeted); the "
            "files on the disk keep the old sizes, which is harmless\n");
  EXPECT_EQ(stderr_of_open(dir.path(), test_store_options()), "");

  // As after a reboot with another kernel.
  const uint64_t ceiling = test_store_options().budget.ceiling_bytes;
  options.budget = MemoryBudget::from_ceiling(ceiling - (64 << 10), "test");
  EXPECT_EQ(stderr_of_open(dir.path(), options), "");
}

TEST(Store, RemembersThatAFileIsDamaged) {
  FaultFileSystem disk(test_seed());
  const StoreOptions options = test_store_options(disk);
  const auto read = [](const Store& store) {
    return store.begin().find(store[Cf::kGNode], "key").has_value();
  };
  auto store = must(Store::open("data", options));
  rivize::Txn txn = store->begin();
  must(txn.put((*store)[Cf::kGNode], "key", "value"));
  must(txn.commit());
  must(store->settle());
  store.reset();

  disk.fail_always(FaultFileSystem::on(FileOp::kRead, "cf-g_node/"));
  store = must(Store::open("data", options));
  EXPECT_FALSE(store->has_new_damage());
  EXPECT_FALSE(read(*store));
  EXPECT_TRUE(store->has_new_damage());
  EXPECT_TRUE(is_damaged("data", disk));
  store.reset();

  // It was known by the time of the second start.
  store = must(Store::open("data", options));
  EXPECT_FALSE(read(*store));
  EXPECT_FALSE(store->has_new_damage());
}

TEST(Store, IsDamagedWithoutItsManifest) {
  const TempDir dir;
  must(Store::open(dir.path(), test_store_options()));
  must(FileSystem::real().remove(dir / "MANIFEST"));
  EXPECT_EQ(error_text(Store::open(dir.path(), test_store_options())),
            "invalid database: " + dir.path() + " holds tables but no MANIFEST");
  EXPECT_TRUE(is_damaged(dir.path()));
}

TEST(Store, NamesTheDirectoryThatCannotBeOpened) {
  const TempDir dir;
  must(FileSystem::real().replace_file(dir / "MANIFEST", dir / "MANIFEST.tmp", "damaged"));
  testing::internal::CaptureStderr();
  EXPECT_EQ(error_text(Store::open(dir.path(), test_store_options())),
            "corruption: manifest: corrupt or invalid");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "store " + dir.path() + " cannot be opened\n");
}

TEST(Store, WarnsWhenSyncingIsSwitchedOff) {
  const TempDir dir;
  StoreOptions options = test_store_options();
  options.no_fsync = true;
  const std::string warning =
      "*** KELBRANT_UNSAFE_NO_FSYNC=1 — fsync DISABLED for the data store. A crash or power loss "
      "can lose ACKNOWLEDGED data. Benchmarking only. ***\n";
  EXPECT_EQ(stderr_of_open(dir.path(), options), warning);
  EXPECT_THAT(stderr_of_open(dir.path(), options),
              testing::StartsWith(warning + "    NOTE: the data store's"));
}

TEST(Store, ACommitSoonSurvivesAPowerCut) {
  for (const bool no_fsync : {false, true}) {
    FaultFileSystem disk(test_seed());
    StoreOptions options = test_store_options(disk);
    options.no_fsync = no_fsync;
    TestStore store(options);
    if (no_fsync) store.reopen();  // the switch does not hold for a directory with data

    store.put(Cf::kGNode, keys::node_key(1, filled_uuid(1)), "v");
    EXPECT_TRUE(eventually([&] {
      const auto after = disk.copy_after_power_cut(PowerLoss::kEverything);
      return shard_rows(*must(Store::open(store.path(), test_store_options(*after))), 1).size() ==
             1;
    }));
  }
}

TEST(Store, RefusesADirectoryThatIsInUse) {
  const TestStore store;
  EXPECT_THAT(error_text(Store::open(store.path(), test_store_options())),
              HasSubstr("is locked by another process or handle"));
}

TEST(Database, ResolvesExistingAndMissingFamiliesInOrder) {
  const TempDir dir;
  rivize::DB db = open_database(dir.path());
  must(resolve_column_families(db, {{"b", {.level_fanout = 5}}}));
  const auto handles =
      must(resolve_column_families(db, {{"c", {}}, {"b", {.level_fanout = 7}}, {"a", {}}}));
  EXPECT_THAT(handles, testing::ElementsAre(db.get_column_family("c"), db.get_column_family("b"),
                                            db.get_column_family("a")));
  EXPECT_EQ(must(db.column_family_config("b")).level_fanout, 5);
}

TEST(Database, KnowsTheWaysToSayNoFsync) {
  const std::pair<const char*, bool> cases[] = {{"1", true},     {"true", true}, {"yes", true},
                                                {"TRUE", false}, {"on", false},  {nullptr, false}};
  for (const auto& [value, expected] : cases) {
    const ScopedEnv variable("KELBRANT_UNSAFE_NO_FSYNC", value);
    EXPECT_EQ(unsafe_no_fsync(), expected) << testing::PrintToString(value);
  }
}

}  // namespace
}  // namespace kelbrant::storage
