// A seeded random run of everything a caller can do, compared with a sorted map.

#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <tuple>

#include "base/testing/fault_file_system.h"
#include "base/testing/manual_clock.h"
#include "rivize/common/comparator.h"
#include "rivize/common/record.h"
#include "rivize/testing/test_db.h"

namespace kelbrant::rivize {
namespace {

struct Before {
  bool operator()(ByteView a, ByteView b) const { return comparator.less(a, b); }
  Comparator comparator;
};

struct Value {
  Bytes bytes;
  int64_t expiry = 0;
};

using Model = std::map<Bytes, Value, Before>;

struct Reader {
  Txn txn;
  Model model;
};

class ModelTest : public testing::TestWithParam<std::tuple<bool, std::string>> {
 protected:
  ModelTest() { open(); }

  void step() {
    const uint64_t dice = random_.below(100);
    if (dice < 55) {
      write();
    } else if (dice < 60) {
      readers_.push_back({(*db_)->begin(), model_});
      if (readers_.size() > 9) readers_.pop_front();
    } else if (dice < 62 && !readers_.empty()) {
      readers_.erase(readers_.begin() + random_.below(readers_.size()));
    } else if (dice < 66) {
      clock_.advance(std::chrono::seconds(1));
    } else if (dice < 68) {
      reopen();
    } else if (dice < 80 && !readers_.empty()) {
      Reader& reader = readers_[random_.below(readers_.size())];
      check(reader.txn, reader.model);
    } else {
      Txn txn = (*db_)->begin_with_isolation(static_cast<IsolationLevel>(random_.below(5)));
      check(txn, model_);
    }
  }

 private:
  void open() {
    const auto& [unified, comparator] = GetParam();
    Options options = unified ? unified_options(*disk_) : per_family_options(*disk_);
    options.clock = &clock_;
    options.unified_write_buffer = 3 << 10;
    options.block_cache_bytes = 32 << 10;
    options.part_move_interval = std::chrono::milliseconds(1);
    db_.emplace(options, ColumnFamilyConfig{.comparator = comparator,
                                            .write_buffer_size = 1 << 10,
                                            .vlog_threshold = 100,
                                            .level_fanout = 2,
                                            .l0_compaction_trigger = 3});
  }

  void reopen() {
    readers_.clear();
    if (random_.one_in(2)) (*db_)->close();
    std::unique_ptr<FaultFileSystem> left = disk_->kill();
    db_.reset();
    disk_ = std::move(left);
    open();
  }

  // Short keys over few letters: many are prefixes of others, or equal but for their case.
  Bytes random_key() {
    Bytes key(random_.below(5), '\0');
    for (char& letter : key) letter = "\0aAb\xff"[random_.below(5)];
    return key;
  }

  void write() {
    ColumnFamily& family = (*db_)["a"];
    Txn txn = (*db_)->begin();
    Model changed = model_;
    for (uint64_t writes = random_.between(1, 10); writes > 0; --writes) {
      const Bytes key = random_key();
      changed.erase(key);
      if (random_.one_in(3)) {
        must(txn.remove(family, key));
      } else {
        const std::chrono::nanoseconds ttl = std::chrono::seconds(random_.one_in(5) ? 3 : 0);
        const Bytes value = std::to_string(random_.next()) + Bytes(random_.below(120), '.');
        must(txn.put(family, key, value, ttl));
        changed[key] = {value, ttl.count() == 0 ? 0 : clock_.now_ns() + ttl.count()};
      }
      if (random_.one_in(20)) check(txn, changed);
    }
    must(txn.put((*db_)["b"], random_key(), "another family's"));
    if (random_.one_in(10)) return;
    must(txn.commit());
    model_ = std::move(changed);
  }

  void check(Txn& txn, Model live) {
    std::erase_if(live,
                  [&](const auto& row) { return is_expired(row.second.expiry, clock_.now_ns()); });
    for (int reads = 0; reads < 5; ++reads) {
      const Bytes key = random_key();
      ASSERT_EQ(value_of(txn, (*db_)["a"], key), live.contains(key) ? live[key].bytes : kAbsent);
    }
    check_walk(txn, live);
  }

  // Going forward only the upper bound stops an iterator, going backward only the lower one.
  void check_walk(Txn& txn, const Model& live) {
    using enum Bound::Kind;
    const Bytes low = random_key();
    const Bytes high = random_key();
    const Bound lower{static_cast<Bound::Kind>(random_.below(3)), low};
    const Bound upper{static_cast<Bound::Kind>(random_.below(3)), high};
    const auto first = lower.kind == kUnbounded  ? live.begin()
                       : lower.kind == kIncluded ? live.lower_bound(low)
                                                 : live.upper_bound(low);
    const auto end = upper.kind == kUnbounded  ? live.end()
                     : upper.kind == kIncluded ? live.upper_bound(high)
                                               : live.lower_bound(high);
    const auto rank = [&](Model::const_iterator row) { return std::distance(live.begin(), row); };
    const auto from = [&](auto row) { return rank(row) < rank(end) ? row : live.end(); };
    const auto before = [&](auto row) { return rank(row) > rank(first) ? --row : live.end(); };

    Iterator iterator = txn.new_iterator_bounded((*db_)["a"], lower, upper);
    auto expected = live.end();
    for (int moves = 0; moves < 30; ++moves) {
      const Bytes target = random_key();
      const uint64_t move = random_.below(expected == live.end() ? 4 : 24);
      if (move == 0) {
        iterator.seek_to_first();
        expected = from(first);
      } else if (move == 1) {
        iterator.seek_to_last();
        expected = before(end);
      } else if (move == 2) {
        iterator.seek(target);
        expected = from(live.lower_bound(target));
      } else if (move == 3) {
        iterator.seek_for_prev(target);
        expected = before(live.upper_bound(target));
      } else if (move % 2 == 0) {
        iterator.next();
        expected = from(std::next(expected));
      } else {
        iterator.prev();
        expected = before(expected);
      }
      ASSERT_OK(iterator.status());
      ASSERT_EQ(iterator.valid(), expected != live.end()) << "after move " << move;
      if (!iterator.valid()) continue;
      ASSERT_EQ(iterator.key(), expected->first) << "after move " << move;
      ASSERT_EQ(iterator.value(), expected->second.bytes);
    }
  }

  Random random_{test_seed()};
  ManualClock clock_;
  std::unique_ptr<FaultFileSystem> disk_ = std::make_unique<FaultFileSystem>(random_.next());
  std::optional<TestDb> db_;
  Model model_{Before{*Comparator::by_name(std::get<std::string>(GetParam()))}};
  std::deque<Reader> readers_;
};

INSTANTIATE_TEST_SUITE_P(, ModelTest,
                         testing::Values(std::tuple(true, "memcmp"), std::tuple(false, "memcmp"),
                                         std::tuple(true, "reverse"),
                                         std::tuple(true, "case_insensitive")));

TEST_P(ModelTest, ARandomRunEqualsASortedMap) {
  for (int steps = 0; steps < 4000 && !HasFailure(); ++steps) step();
}

TEST(EmptyDatabase, OwnWritesAreWalkedBothWaysAndPassAnExcludedBound) {
  FaultFileSystem disk(test_seed());
  TestDb db(unified_options(disk));
  Txn txn = db->begin();
  for (const char* key : {"1", "2", "3"}) ASSERT_OK(txn.put(db["a"], key, "v"));
  Iterator iterator = txn.new_iterator_bounded(db["a"], Bound::excluded("1"), {});
  iterator.seek_to_first();
  EXPECT_EQ(iterator.key(), "2");
  iterator.seek_to_last();
  iterator.prev();
  EXPECT_EQ(iterator.key(), "2");
  iterator.next();
  EXPECT_EQ(iterator.key(), "3");
}

}  // namespace
}  // namespace kelbrant::rivize
