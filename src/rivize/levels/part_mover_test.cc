#include "rivize/levels/part_mover.h"

#include <filesystem>

#include "rivize/levels/compaction.h"
#include "rivize/testing/table_fixture.h"

namespace kelbrant::rivize {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Two partitions at the bottom: "a" is table 2, with a value log, and "b" is table 3.
class PartMoverTest : public TableFixture {
 protected:
  PartMoverTest() {
    options.tiers = {{"cold", "mnt/cold"}, {"icy", "mnt/icy"}, {"ssd", "ignored"}};
    config.l0_compaction_trigger = 1;
    config.partition_rules = {{"a", "a"}, {"b", "b"}};
    reopen();
    add_table(rows);
    must(compact(space, *this, 1));
    clock.advance(1h);
  }

  Result<uint64_t> move(std::vector<TierRule> rules) {
    space.config.tier_rules = std::move(rules);
    return move_parts(space, *this);
  }

  const TestRows rows = {{"abc", 1, Bytes(600, 'v')}, {"b", 2, "v"}};
};

TEST_F(PartMoverTest, TheLongestRuleMovesAPartOnceItIsOldEnough) {
  const std::vector<TierRule> rules = {{"ab", "cold", 1h}, {"a", "icy"}, {"b", "ssd"}};
  EXPECT_EQ(must(move(rules)), 0u);
  clock.advance(1ns);
  EXPECT_EQ(must(move(rules)), 1u);
  EXPECT_EQ(must(move(rules)), 0u);
  EXPECT_EQ(must(move({{"", "ssd"}})), 0u);

  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("3.klog"));
  EXPECT_THAT(files_in("mnt/cold/cf-a"), ElementsAre("2.klog", "2.vlog"));
  reopen();
  EXPECT_EQ(must(scan(*current)), rows);

  // A merge writes the partition to the family's own directory again.
  add_table({{"abc", 3}});
  ASSERT_OK(compact(space, *this, 1));
  EXPECT_THAT(files_in("mnt/cold/cf-a"), IsEmpty());
}

TEST_F(PartMoverTest, ATierCanHaveItsOwnFileSystem) {
  FaultFileSystem other(seed);
  options.tiers = {{"cold", "db", &other}};
  reopen();
  EXPECT_EQ(must(move({{"", "cold"}})), 2u);
  EXPECT_THAT(files_in("db/cf-a"), IsEmpty());
  EXPECT_EQ(must(scan(*current)), rows);
  current.reset();
}

TEST_F(PartMoverTest, PartsWithoutAnAgeOrOnSeveralTiersStay) {
  std::vector<SstMeta> records = current->records();
  records[0].created_ns.reset();
  records.push_back(records[1]);
  records[2].tier = "icy";
  current = Levels::load(space, records);
  EXPECT_EQ(must(move({{"", "cold"}})), 0u);
}

TEST_F(PartMoverTest, AnUnknownTierEndsThePass) {
  EXPECT_EQ(error_text(move({{"a", "tape"}, {"b", "cold"}})),
            R"(invalid arguments: unknown tier "tape")");
  EXPECT_THAT(files_in("mnt/cold"), IsEmpty());
}

TEST_F(PartMoverTest, AFailedCopyIsRemoved) {
  disk.fail_once(FaultFileSystem::on(FileOp::kSync, "2.vlog"));
  EXPECT_EQ(error_text(move({{"a", "cold"}})), "io error: Input/output error");
  EXPECT_THAT(files_in("mnt/cold/cf-a"), IsEmpty());
  EXPECT_EQ(must(move({{"a", "cold"}})), 1u);
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(PartMoverTest, APartDoesNotReturnToWhereAReaderStillHoldsIt) {
  must(move({{"a", "cold"}}));
  auto reader = current;
  must(move({{"a", "icy"}}));
  EXPECT_EQ(must(move({{"a", "cold"}})), 0u);
  EXPECT_EQ(must(scan(*reader)), rows);
  reader.reset();
  EXPECT_EQ(must(move({{"a", "cold"}})), 1u);
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(PartMoverTest, ATableIsNeverTakenForACopyOfItself) {
  options.tiers.push_back({"alias", "./db/"});
  reopen();
  EXPECT_EQ(must(move({{"a", "cold"}, {"b", "alias"}})), 1u);
  const Manifest manifest = must(Manifest::load(disk, "db"));
  ASSERT_OK(sweep_orphans(*space.store, manifest));

  options.tiers = {{"renamed", "mnt/cold"}};
  ASSERT_OK(sweep_orphans(*must(TableStore::open(options)), manifest));
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(PartMoverTest, ATierThatIsALinkToTheDatabaseLosesNoTable) {
  const TempDir dir;
  std::filesystem::create_directories(dir / "db/cf-a");
  std::filesystem::create_directory_symlink("db", dir / "link");
  options = {.path = dir / "db", .tiers = {{"cold", dir / "link"}}, .clock = &clock};
  current.reset();
  reopen();
  add_table(rows);
  must(compact(space, *this, 1));
  clock.advance(1h);

  EXPECT_EQ(must(move({{"a", "cold"}})), 0u);
  ASSERT_OK(sweep_orphans(*space.store, must(Manifest::load(disk, "db"))));
  reopen();
  EXPECT_EQ(must(scan(*current)), rows);
}

TEST_F(PartMoverTest, AFamilyDoesNotSweepAwayTheTablesOfOneThatSharesItsDirectory) {
  Manifest manifest = must(Manifest::load(disk, "db"));
  manifest.column_families.push_back({"a/"});
  ASSERT_OK(sweep_orphans(*space.store, manifest));
  EXPECT_THAT(files_in("db/cf-a"), ElementsAre("2.klog", "2.vlog", "3.klog"));
}

TEST_F(PartMoverTest, AfterAPowerCutTheSweepLeavesOneWholeCopy) {
  disk.after_each([&](const FileOperation& operation) {
    if (!operation.changes_disk()) return;
    const auto after = disk.copy_after_power_cut(PowerLoss::kSomeOfEach);
    Options restart = options;
    restart.file_system = after.get();
    const TableSpace restarted{must(TableStore::open(restart)), "a"};
    const Manifest manifest = must(Manifest::load(*after, "db"));
    must(sweep_orphans(*restarted.store, manifest));

    EXPECT_EQ(must(scan(*Levels::load(restarted, manifest.column_families[0].tables))), rows);
    for (const std::string name : {"/cf-a/2.klog", "/cf-a/2.vlog", "/cf-a/3.klog"}) {
      EXPECT_NE(after->stat("db" + name).has_value(), after->stat("mnt/cold" + name).has_value());
    }
  });
  EXPECT_EQ(must(move({{"", "cold"}})), 2u);
  disk.after_each(nullptr);
}

TEST_F(PartMoverTest, TheSweepDeletesOnlyTableFilesThatAreSurelyOrphans) {
  must(disk.create_dirs("mnt/cold/cf-a"));
  for (const std::string dir : {"db/cf-a/", "mnt/cold/cf-a/"}) {
    for (const char* name : {"+3.vlog", "17.klog", "17.vlog", "x.klog", ".klog", "17.log"}) {
      overwrite(dir + name, "");
    }
  }
  const Manifest manifest = must(Manifest::load(disk, "db"));
  disk.fail_once(FaultFileSystem::on(FileOp::kSyncDir));
  EXPECT_EQ(error_text(sweep_orphans(*space.store, manifest)), "io error: Input/output error");
  EXPECT_EQ(files_in("db/cf-a").size(), 9u);

  ASSERT_OK(sweep_orphans(*space.store, manifest));
  EXPECT_THAT(files_in("db/cf-a"),
              ElementsAre("+3.vlog", ".klog", "17.log", "2.klog", "2.vlog", "3.klog", "x.klog"));
  EXPECT_THAT(files_in("mnt/cold/cf-a"),
              ElementsAre(".klog", "17.klog", "17.log", "17.vlog", "x.klog"));
}

}  // namespace
}  // namespace kelbrant::rivize
