#include "graph/apply/budget.h"

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

TEST(ApplyBudget, FailsBehindItsLimits) {
  constexpr std::string_view kRows = "graph authorization scan exceeds row-count limit";
  constexpr std::string_view kBytes = "graph authorization scan exceeds byte-count limit";

  ApplyBudget rows;
  ASSERT_OK(rows.charge(ApplyBudget::kMaxRows - 1, 0));
  EXPECT_OK(rows.charge_row(0));
  EXPECT_EQ(error_text(rows.charge_row(0)), kRows);
  EXPECT_EQ(rows.rows_used(), ApplyBudget::kMaxRows + 1);

  ApplyBudget bytes;
  ASSERT_OK(bytes.charge_row(ApplyBudget::kMaxBytes));
  EXPECT_EQ(error_text(bytes.charge_row(1)), kBytes);

  ApplyBudget small(1, 10);
  EXPECT_EQ(error_text(small.charge(2, 5)), kRows);
  EXPECT_EQ(error_text(ApplyBudget(~0, ~0).charge(~0, ~0)), kRows);
}

class BudgetedReads : public ShardTest {
 protected:
  rivize::ColumnFamily& family() { return (*store)[Cf::kXLabel]; }
};

TEST_F(BudgetedReads, ChargeWhatTheyFind) {
  store.put(Cf::kXLabel, "key", "value");
  store.put(Cf::kXLabel, "mark");
  rivize::Txn txn = store->begin();
  ApplyBudget budget;
  EXPECT_EQ(must(find_budgeted(txn, family(), "none", budget)), std::nullopt);
  EXPECT_EQ(budget.rows_used(), 0);
  EXPECT_EQ(must(find_budgeted(txn, family(), "key", budget)), "value");
  EXPECT_EQ(budget.rows_used(), 1);
  EXPECT_EQ(budget.bytes_used(), 8);

  EXPECT_OK(require_empty_point(txn, family(), "mark", "it is gone", budget));
  EXPECT_EQ(error_text(require_empty_point(txn, family(), "none", "it is gone", budget)),
            "malformed data: it is gone");
  EXPECT_EQ(error_text(require_empty_point(txn, family(), "key", "it is gone", budget)),
            "malformed data: derived index value is not empty");
}

TEST_F(BudgetedReads, AScanShowsEachRowOnceWhileItsVisitorDeletes) {
  const auto key = [](uint32_t i) { return Key::of(uint8_t{7}, i); };
  rivize::Txn txn = store->begin();
  ASSERT_OK(txn.put(family(), "\x06\xff", "before"));
  ASSERT_OK(txn.put(family(), "\x08", "behind"));
  for (uint32_t i = 0; i < 600; ++i) ASSERT_OK(txn.put(family(), key(i), {}));
  // Alone in its page, since it is larger than one.
  const Bytes large(5 << 20, 'x');
  ASSERT_OK(txn.put(family(), key(600), large));
  ASSERT_OK(txn.put(family(), key(601), "last"));

  ApplyBudget budget;
  uint32_t shown = 0;
  const auto visit = [&](ByteView row_key, ByteView value) -> Result<> {
    EXPECT_EQ(row_key, key(shown));
    EXPECT_EQ(value.size(), shown < 600 ? 0 : shown == 600 ? large.size() : 4);
    ++shown;
    return txn.remove(family(), row_key);
  };
  ASSERT_OK(scan_prefix_bounded(txn, family(), "\x07", budget, visit));
  EXPECT_EQ(shown, 602);
  EXPECT_EQ(budget.rows_used(), 602);
  EXPECT_EQ(budget.bytes_used(), 602 * 5 + large.size() + 4);
  ASSERT_OK(scan_prefix_bounded(txn, family(), "\x07", budget, visit));
  EXPECT_EQ(shown, 602);

  ApplyBudget exhausted(1);
  ASSERT_OK(txn.put(family(), key(1), {}));
  ASSERT_OK(txn.put(family(), key(2), {}));
  EXPECT_EQ(error_text(scan_prefix_bounded(txn, family(), "\x07", exhausted, visit)),
            "graph authorization scan exceeds row-count limit");
}

TEST_F(BudgetedReads, AScanStopsABatchThatWritesTooMuch) {
  rivize::Txn txn = store->begin();
  for (uint32_t i = 0; i < 1000; ++i) ASSERT_OK(txn.put(family(), Key::of(i), {}));
  const uint64_t size = txn.size_of_writes();
  EXPECT_GT(size, 100'000);

  ApplyBudget budget(~0, ~0, size);
  const auto remove = [&](ByteView key, ByteView) { return txn.remove(family(), key); };
  EXPECT_EQ(error_text(scan_prefix_bounded(txn, family(), {}, budget, remove)),
            "graph authorization scan exceeds write-size limit");
  budget.exempt_writes(txn.size_of_writes() - size);
  EXPECT_OK(scan_prefix_bounded(txn, family(), "none", budget, remove));
}

TEST_F(BudgetedReads, StoredRecordsMustFitTheirKeys) {
  const Uuid16 uuid = filled_uuid(1);
  const Bytes tag = AclTag::group_for("g").to_bytes();
  const pb::NodeRecord node{.uuid = uuid.to_bytes(), .labels = {65'535}, .acl_tag = tag};
  const pb::EdgeRecord edge{.edge_uuid = uuid.to_bytes(),
                            .etype = 65'535,
                            .src = uuid.to_bytes(),
                            .dst = uuid.to_bytes(),
                            .acl_tag = tag,
                            .episodes = {uuid.to_bytes()}};
  const auto node_error = [&](auto change) {
    pb::NodeRecord changed = node;
    change(changed);
    return error_text(
        decode_stored_node_at(keys::node_key(kShard, uuid), wire::encode(changed), kShard));
  };
  const auto edge_error = [&](auto change) {
    pb::EdgeRecord changed = edge;
    change(changed);
    return error_text(
        decode_stored_edge_at(keys::edge_key(kShard, uuid), wire::encode(changed), kShard));
  };
  EXPECT_EQ(node_error([](auto&) {}), kNoError);
  EXPECT_EQ(edge_error([](auto&) {}), kNoError);

  const std::pair<std::string, std::string> cases[] = {
      {node_error([](auto& it) { it.uuid.pop_back(); }), "stored uuid is not 16 bytes"},
      {node_error([](auto& it) { it.uuid[0] = 2; }), "g_node key/record mismatch"},
      {node_error([](auto& it) { it.labels = {70'000}; }), "stored label/etype id exceeds u16"},
      {node_error([](auto& it) { it.acl_tag.clear(); }), "stored ACL tag is not 9 bytes"},
      {node_error([](auto& it) { it.acl_tag[0] = 3; }), "stored ACL tag discriminant"},
      {node_error([](auto& it) { it.summary = Bytes(1 << 20, 'x'); }),
       "stored node exceeds maximum encoded size"},
      {edge_error([](auto& it) { it.edge_uuid[0] = 2; }), "g_edge key/record mismatch"},
      {edge_error([](auto& it) { it.dst.clear(); }), "stored uuid is not 16 bytes"},
      {edge_error([](auto& it) { it.etype = 70'000; }), "stored label/etype id exceeds u16"},
      {edge_error([](auto& it) { it.acl_tag.clear(); }), "stored ACL tag is not 9 bytes"},
      {edge_error([](auto& it) { it.episodes.push_back("e"); }), "stored uuid is not 16 bytes"},
      {edge_error([](auto& it) { it.fact = Bytes(1 << 20, 'x'); }),
       "stored edge exceeds maximum encoded size"},
      {error_text(decode_stored_node_at("short", "", kShard)), "graph record key length"},
      {error_text(decode_stored_node_at(keys::node_key(8, uuid), "", kShard)),
       "graph record key shard mismatch"},
  };
  for (const auto& [error, text] : cases) EXPECT_EQ(error, "malformed data: " + text);
}

}  // namespace
}  // namespace kelbrant::graph
