#include "raft/dod_storage.h"

#include <algorithm>
#include <limits>

#include "base/random.h"
#include "base/testing/fault_file_system.h"
#include "base/testing/scoped_env.h"
#include "base/testing/test.h"
#include "base/text/hex.h"
#include "raft/codec.h"

namespace kelbrant::raft {
namespace {

using Kind = core::StorageError::Kind;
using rivize::SyncMode;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint64_t kNoLimit = std::numeric_limits<uint64_t>::max();

std::vector<Entry> make_entries(Index first, Index last, Term term, size_t size = 1) {
  std::vector<Entry> entries;
  for (Index index = first; index <= last; ++index) {
    entries.push_back({.term = term,
                       .index = index,
                       .data = std::make_shared<const Bytes>(size, static_cast<char>(index))});
  }
  return entries;
}

core::Snapshot make_snapshot(Index index, Term term) {
  return {{{.voters = {1, 2}, .index = 1}, index, term}, "descriptor"};
}

template <typename T>
std::optional<Kind> kind_of(const core::StorageResult<T>& result) {
  return result ? std::nullopt : std::optional(result.error().kind());
}

class DodStorageTest : public testing::Test {
 protected:
  DodStorageTest() { open(); }

  void open(SyncMode mode = SyncMode::kFull, bool has_promised = false) {
    log_.reset();
    store_.reset();
    store_ = must(RaftStore::open("/raft", *disk_, mode, has_promised));
    log_ = must(DodStorage::open(store_, 7));
  }

  void cut_power(SyncMode mode = SyncMode::kFull) {
    const auto dead = std::exchange(disk_, disk_->cut_power(PowerLoss::kEverything));
    open(mode);
  }

  std::vector<std::string> keys_of(rivize::ColumnFamily& family) {
    std::vector<std::string> keys;
    rivize::Iterator row = store_->begin().new_iterator(family);
    for (row.seek_to_first(); row.valid(); row.next()) keys.push_back(to_hex(row.key()));
    return keys;
  }

  std::unique_ptr<FaultFileSystem> disk_ = std::make_unique<FaultFileSystem>(test_seed());
  std::shared_ptr<RaftStore> store_;
  std::unique_ptr<DodStorage> log_;
};

TEST_F(DodStorageTest, GroupsKeepToTheirOwnRows) {
  for (const GroupId group : {6, 8}) {
    ASSERT_OK(must(DodStorage::open(store_, group))
                  ->append_and_hardstate(make_entries(1, 1, 5), {.term = 5}));
  }
  open();
  EXPECT_EQ(log_->hard_state(), core::HardState{});
  EXPECT_EQ(log_->conf_state(), ConfState{});
  EXPECT_EQ(must(log_->first_index()), 1);
  EXPECT_EQ(must(log_->last_index()), 0);
  EXPECT_EQ(must(log_->term(0)), 0);
  EXPECT_TRUE(must(log_->entries(1, 1, kNoLimit)).empty());

  ASSERT_OK(log_->apply_snapshot(make_snapshot(257, 1)));
  ASSERT_OK(log_->append_and_hardstate(make_entries(258, 258, 1), {.term = 1}));
  ASSERT_OK(log_->sweep());
  EXPECT_THAT(keys_of(store_->log()),
              ElementsAre("000000060000000000000001", "000000070000000000000102",
                          "000000080000000000000001"));
  EXPECT_THAT(keys_of(store_->meta()), ElementsAre("0000000600", "0000000700", "0000000701",
                                                   "0000000702", "0000000703", "0000000800"));
}

TEST_F(DodStorageTest, KnowsTheSizeOfItsEntriesAfterARestart) {
  constexpr uint64_t kSize = Entry::kOverhead + 100;
  const auto expect_entries = [&](uint64_t count) {
    EXPECT_EQ(log_->log_bytes(), count * kSize);
    open();
    EXPECT_EQ(log_->log_bytes(), count * kSize);
  };
  expect_entries(0);
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 9, 1, 100), {.term = 1}));
  expect_entries(9);
  ASSERT_OK(log_->append_and_hardstate(make_entries(8, 8, 2, 100), {.term = 2}));
  expect_entries(8);
  ASSERT_OK(log_->take_snapshot(make_snapshot(5, 1)));
  expect_entries(3);
  ASSERT_OK(log_->take_snapshot(make_snapshot(8, 2)));
  expect_entries(0);
  ASSERT_OK(log_->append_and_hardstate(make_entries(9, 10, 2, 100), {.term = 2}));
  expect_entries(2);
  ASSERT_OK(log_->apply_snapshot(make_snapshot(20, 2)));
  expect_entries(0);
}

TEST_F(DodStorageTest, RefusesWhatWouldBreakTheLog) {
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 9, 2), {.term = 2, .vote = 0}));
  ASSERT_OK(log_->take_snapshot(make_snapshot(5, 2)));

  EXPECT_EQ(error_text(log_->append_and_hardstate(make_entries(5, 6, 3), {})),
            "append overwrites compacted log: compacted up to 5, append starts at 5");
  EXPECT_EQ(error_text(log_->append_and_hardstate(make_entries(11, 11, 3), {})),
            "append leaves a gap: last index 9, append starts at 11");
  EXPECT_EQ(error_text(log_->take_snapshot(make_snapshot(10, 2))),
            "take_snapshot ahead of the log: snapshot index 10, last index 9");
  EXPECT_EQ(kind_of(log_->take_snapshot(make_snapshot(4, 2))), Kind::kSnapshotOutOfDate);
  EXPECT_EQ(kind_of(log_->apply_snapshot(make_snapshot(5, 2))), Kind::kSnapshotOutOfDate);
  EXPECT_OK(log_->take_snapshot(make_snapshot(5, 2)));

  EXPECT_EQ(kind_of(log_->term(4)), Kind::kCompacted);
  EXPECT_EQ(kind_of(log_->term(10)), Kind::kUnavailable);
  EXPECT_EQ(kind_of(log_->entries(5, 7, kNoLimit)), Kind::kCompacted);
  EXPECT_EQ(kind_of(log_->entries(6, 11, kNoLimit)), Kind::kUnavailable);

  disk_->fail_always(FaultFileSystem::on(FileOp::kSync));
  EXPECT_EQ(kind_of(log_->append_and_hardstate(make_entries(7, 7, 3), {.term = 3})), Kind::kOther);
  EXPECT_EQ(must(log_->last_index()), 9);
  EXPECT_EQ(log_->hard_state(), (core::HardState{.term = 2, .vote = 0, .commit = 5}));
}

TEST_F(DodStorageTest, NeverAnswersASnapshotWithoutData) {
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 3, 1), {.term = 1}));
  ASSERT_OK(log_->take_snapshot(make_snapshot(2, 1)));
  EXPECT_EQ(must(log_->snapshot(1)), make_snapshot(2, 1));
  EXPECT_FALSE(log_->take_snapshot_request());

  ASSERT_OK(log_->start_anew({100, 4}));
  cut_power();
  EXPECT_EQ(log_->hard_state().commit, 100);
  EXPECT_EQ(must(log_->term(100)), 4);
  EXPECT_EQ(kind_of(log_->snapshot(1)), Kind::kTemporarilyUnavailable);
  EXPECT_TRUE(log_->take_snapshot_request());
}

TEST_F(DodStorageTest, OfALogWithAGapRemainsWhatFollowsTheState) {
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 20, 1), {.term = 1, .vote = 2}));
  EXPECT_TRUE(must(log_->continues({5, 1})));
  EXPECT_FALSE(must(log_->continues({5, 2})));
  EXPECT_FALSE(must(log_->continues({21, 1})));
  rivize::Txn txn = store_->begin();
  ASSERT_OK(txn.remove(store_->log(), hex_bytes("00000007 000000000000000b")));
  ASSERT_OK(txn.commit());

  open();
  EXPECT_FALSE(must(log_->continues({5, 1})));
  ASSERT_OK(log_->start_anew({12, 1}));
  EXPECT_EQ(must(log_->first_index()), 13);
  EXPECT_EQ(must(log_->last_index()), 20);
  const core::HardState& state = log_->hard_state();
  EXPECT_EQ(state.vote, std::nullopt);
  EXPECT_GT(state.term, state.doubt);

  ASSERT_OK(log_->start_anew({5, 1}));
  open();
  EXPECT_EQ(must(log_->last_index()), 5);
}

// The start that made its files anew was killed before it could note that.
TEST_F(DodStorageTest, AGroupWhoseRowsAreLostIsInDoubt) {
  EXPECT_EQ(log_->hard_state(), core::HardState());
  open(SyncMode::kFull, /*has_promised=*/true);
  EXPECT_GT(log_->hard_state().doubt, 0);
  EXPECT_GT(log_->hard_state().term, log_->hard_state().doubt);
}

TEST_F(DodStorageTest, SweepsDroppedRowsInSmallWritesAlsoAfterARestart) {
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 5000, 1), {.term = 1}));
  ASSERT_OK(log_->apply_snapshot(make_snapshot(1'000'000'000, 2)));
  ASSERT_OK(log_->append_and_hardstate(make_entries(1'000'000'001, 1'000'000'002, 2), {.term = 2}));
  ASSERT_OK(log_->take_snapshot(make_snapshot(1'000'000'001, 2)));
  ASSERT_OK(log_->sweep());
  EXPECT_THAT(keys_of(store_->log()).size(), testing::AllOf(testing::Gt(1), testing::Lt(5000)));

  cut_power();
  EXPECT_EQ(must(log_->first_index()), 1'000'000'002);
  for (int i = 0; i < 4; ++i) ASSERT_OK(log_->sweep());
  EXPECT_THAT(keys_of(store_->log()), ElementsAre("00000007000000003b9aca02"));
}

TEST_F(DodStorageTest, IntervalModeStillSyncsWhatNoLeaderCanRepair) {
  open(SyncMode::kInterval);
  ASSERT_OK(log_->append_and_hardstate(make_entries(1, 3, 1), {.term = 1, .vote = 2}));
  cut_power(SyncMode::kInterval);
  EXPECT_EQ(log_->hard_state().vote, 2);

  ASSERT_OK(log_->append_and_hardstate({}, {.term = 2}));
  ASSERT_OK(log_->append_and_hardstate(make_entries(2, 3, 2), {.term = 2}));
  cut_power(SyncMode::kInterval);
  EXPECT_EQ(must(log_->term(2)), 2) << "a replaced entry came back";

  ASSERT_OK(log_->set_conf_state({.voters = {1, 2}, .index = 3}));
  cut_power(SyncMode::kInterval);
  EXPECT_EQ(log_->conf_state().index, 3);
  EXPECT_EQ(log_->hard_state().commit, 3);

  ASSERT_OK(log_->apply_snapshot(make_snapshot(9, 1)));
  cut_power(SyncMode::kInterval);
  EXPECT_EQ(log_->stored_snapshot(), make_snapshot(9, 1));
}

// Some entries are so large that reads cross from the disk into the cached tail.
TEST_F(DodStorageTest, ARandomRunEqualsAVector) {
  Random random(test_seed());
  LogId compacted;
  std::vector<Entry> model;
  Term term = 1;
  const auto last = [&] { return compacted.index + model.size(); };

  for (int step = 0; step < 300; ++step) {
    if (random.one_in(12) && !model.empty()) {
      const size_t count = random.between(1, model.size() + 1);
      compacted = {model[count - 1].index, model[count - 1].term};
      model.erase(model.begin(), model.begin() + count);
      ASSERT_OK(log_->take_snapshot(make_snapshot(compacted.index, compacted.term)));
    } else if (random.one_in(40)) {
      compacted = {random.between(compacted.index + 1, last() + 5), ++term};
      model.clear();
      ASSERT_OK(log_->apply_snapshot(make_snapshot(compacted.index, compacted.term)));
    } else {
      if (random.one_in(4)) {
        model.resize(model.size() - random.below(std::min<size_t>(model.size(), 8) + 1));
        ++term;
      }
      const auto entries = make_entries(last() + 1, last() + random.between(1, 6), term,
                                        random.one_in(15) ? LogCache::kTailBytes / 4 : 50);
      model.insert(model.end(), entries.begin(), entries.end());
      ASSERT_OK(log_->append_and_hardstate(entries, {.term = term}));
    }
    if (random.one_in(5)) {
      ASSERT_OK(log_->sweep());
    }
    if (random.one_in(30)) cut_power();

    ASSERT_EQ(must(log_->first_index()), compacted.index + 1);
    ASSERT_EQ(must(log_->last_index()), last());
    ASSERT_EQ(must(log_->term(compacted.index)), compacted.term);
    for (const Entry& entry : model) ASSERT_EQ(must(log_->term(entry.index)), entry.term);
    if (model.empty()) continue;

    size_t next = random.below(model.size());
    const uint64_t limit = random.one_in(2) ? kNoLimit : random.below(1000);
    const std::vector<Entry> read = must(log_->entries(model[next].index, last() + 1, limit));
    uint64_t bytes = 0;
    for (const Entry& entry : read) {
      ASSERT_TRUE(encode(entry) == encode(model.at(next++))) << "entry " << entry.index;
      bytes += entry.size();
    }
    ASSERT_TRUE(read.size() == 1 || (!read.empty() && bytes <= limit));
    ASSERT_TRUE(next == model.size() || bytes + model[next].size() > limit);
  }
}

TEST(RaftStore, TheSyncModeComesFromTheEnvironment) {
  const struct {
    const char* no_fsync;
    const char* mode;
    std::string printed;
  } cases[] = {
      {nullptr, nullptr,
       "raft store: effective sync modes rr_log=Full rr_meta=Full unified_wal=Full"},
      {nullptr, "interval", "on rejoin)\nraft store: effective sync modes rr_log=Interval"},
      {"1", "interval", "Benchmarking only. ***\nraft store: effective sync modes rr_log=None"},
  };
  for (const auto& [no_fsync, mode, printed] : cases) {
    ScopedEnv unsafe("KELBRANT_UNSAFE_NO_FSYNC", no_fsync);
    ScopedEnv variable("KELBRANT_RAFT_SYNC_MODE", mode);
    FaultFileSystem disk(1);
    testing::internal::CaptureStderr();
    EXPECT_OK(RaftStore::open("/raft", disk));
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr(printed));
  }
}

}  // namespace
}  // namespace kelbrant::raft
