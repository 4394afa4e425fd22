#include "graph/apply/marker.h"

#include "storage/testing/test_store.h"

namespace kelbrant::graph {
namespace {

TEST(AppliedMarker, HasItsThreeRows) {
  storage::TestStore store;
  EXPECT_EQ(must(read_applied_log_id(store, 3)), pb::StoredLogId{});

  ASSERT_OK(advance_applied_marker(store, 3, {1, "id", "members"}));
  ASSERT_OK(advance_applied_marker(store, 3, AppliedMarker::of_entry(17, 3)));
  EXPECT_EQ(store.get(Cf::kSMeta, hex_bytes("00000003 00")), hex_bytes("1100000000000000"));
  EXPECT_EQ(store.get(Cf::kSMeta, hex_bytes("00000003 05")), hex_bytes("08 03 18 11"));
  EXPECT_EQ(store.get(Cf::kSMeta, hex_bytes("00000003 06")), "members");
  EXPECT_EQ(must(read_applied_log_id(store, 3)), (pb::StoredLogId{.term = 3, .index = 17}));
  EXPECT_EQ(must(read_applied_index(store, 3)), 17);
  EXPECT_EQ(must(read_applied_index(store, 4)), 0);

  store.put(Cf::kSMeta, hex_bytes("00000003 00"), "1234567");
  EXPECT_EQ(error_text(read_applied_index(store, 3)),
            "malformed data: applied-index is not 8 bytes");
}

}  // namespace
}  // namespace kelbrant::graph
