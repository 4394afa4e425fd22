#include "storage/scan.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "base/testing/fault_file_system.h"
#include "base/testing/test.h"
#include "storage/testing/test_store.h"

namespace kelbrant::storage {
namespace {

using namespace std::string_literals;
using Keys = std::vector<Bytes>;

// An error type such as callers of `scan` have.
struct VisitorError {
  VisitorError(const rivize::Error& error) : text("engine: " + error.message()) {}
  explicit VisitorError(std::string own) : text(std::move(own)) {}
  const std::string& message() const { return text; }

  std::string text;
};

class ScanTest : public testing::Test {
 protected:
  ScanTest() {
    for (const Bytes& key : kKeys) store_.put(Cf::kGNode, key, key + "!");
    txn_ = store_->begin();
  }

  auto collect(Keys& keys) {
    return [&keys](ByteView key, ByteView value) {
      EXPECT_EQ(value, Bytes(key) + "!");
      keys.emplace_back(key);
    };
  }

  const Keys kKeys = {"a", "b", "b\0"s, "b\xff", "b\xff\xff", "c", "\xff", "\xff\xff"};
  FaultFileSystem disk_{1};
  TestStore store_{test_store_options(disk_)};
  rivize::ColumnFamily& family_ = (*store_)[Cf::kGNode];
  rivize::Txn txn_ = store_->begin();
};

TEST_F(ScanTest, VisitsExactlyTheRowsAskedFor) {
  Keys probes = kKeys;
  probes.insert(probes.end(), {"", "ab", "bb", "d", "\xff\xff\xff"});
  const auto keys_where = [&](auto wanted) {
    Keys keys;
    std::ranges::copy_if(kKeys, std::back_inserter(keys), wanted);
    return keys;
  };

  for (const Bytes& first : probes) {
    SCOPED_TRACE(to_hex(first));
    Keys under;
    ASSERT_OK(scan_prefix(txn_, family_, first, collect(under)));
    EXPECT_EQ(under, keys_where([&](ByteView key) { return key.starts_with(first); }));

    for (const Bytes& second : probes) {
      SCOPED_TRACE(to_hex(second));
      Keys after, between;
      ASSERT_OK(scan_prefix_after(txn_, family_, first, second, collect(after)));
      EXPECT_EQ(after,
                keys_where([&](ByteView key) { return key.starts_with(first) && key > second; }));
      ASSERT_OK(scan_range(txn_, family_, first, second, collect(between)));
      EXPECT_EQ(between, keys_where([&](ByteView key) { return first <= key && key < second; }));
    }
  }
}

TEST_F(ScanTest, EndsWhenTheVisitorSaysSo) {
  int visits = 0;
  EXPECT_OK(scan_prefix(txn_, family_, "b", [&](ByteView, ByteView) {
    return ++visits == 2 ? Walk::kStop : Walk::kContinue;
  }));
  EXPECT_EQ(visits, 2);

  EXPECT_OK(scan_prefix(txn_, family_, "b",
                        [&](ByteView, ByteView) -> kelbrant::Result<Walk, VisitorError> {
                          return ++visits == 4 ? Walk::kStop : Walk::kContinue;
                        }));
  EXPECT_EQ(visits, 4);

  const auto failed = scan_prefix(txn_, family_, "b",
                                  [&](ByteView, ByteView) -> kelbrant::Result<void, VisitorError> {
                                    if (++visits == 6) return fail(VisitorError("bad row"));
                                    return {};
                                  });
  EXPECT_EQ(error_text(failed), "bad row");
  EXPECT_EQ(visits, 6);
}

TEST_F(ScanTest, DoesNotSeeWhatItsVisitorWrites) {
  ASSERT_OK(txn_.put(family_, "c1", "c1!"));
  Keys keys;
  ASSERT_OK(scan_prefix(txn_, family_, "c", [&](ByteView key, ByteView) {
    keys.emplace_back(key);
    return txn_.put(family_, Bytes(key) + "2", "");
  }));
  EXPECT_EQ(keys, (Keys{"c", "c1"}));
}

TEST(Scan, FailsWhenTheDiskDoesPartWay) {
  FaultFileSystem disk(1);
  TestStore store(test_store_options(disk));
  for (uint32_t i = 0; i < 5000; ++i) store.put(Cf::kGNode, Key::of(i), Bytes(200, 'v'));
  store.reopen();

  rivize::Txn txn = store->begin();
  const auto scanned =
      scan_prefix(txn, (*store)[Cf::kGNode], "",
                  [&](ByteView key, ByteView) -> kelbrant::Result<void, VisitorError> {
                    if (key == Key::of(10u)) {
                      disk.fail_always(FaultFileSystem::on(FileOp::kRead));
                    }
                    return {};
                  });
  EXPECT_THAT(error_text(scanned), testing::StartsWith("engine: io error: "));
}

}  // namespace
}  // namespace kelbrant::storage
