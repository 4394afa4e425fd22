#include "graph/apply/edges/mirrors.h"

#include "graph/apply/testing/apply_fixture.h"
#include "graph/queues/outbox.h"
#include "graph/records.h"

namespace kelbrant::graph {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class Mirrors : public ApplyTest {
 protected:
  static constexpr uint32_t kOther = 5;

  void SetUp() override {
    ASSERT_OK(apply({put_entity(kAda, "Ada")}));
    ASSERT_OK(other.apply({put_entity(kBob, "Bob")}));
  }

  pb::EdgeRecord edge_to_other() const {
    pb::EdgeRecord record = edge(kEdge, kAda, kBob);
    record.dst_shard = kOther;
    record.routing_epoch = 9;
    return record;
  }

  // Delivers each row in a batch of its own, as the drainer does.
  void deliver_outbox() {
    for (const OutboxRow& row : must(scan_outbox(*store, kShard, next_to_deliver))) {
      EXPECT_EQ(row.seq, next_to_deliver++);
      ASSERT_EQ(row.mirror.target_shard, kOther);
      ASSERT_OK(other.apply({pb::Effect::mirror(row.mirror)}));
    }
  }

  std::optional<pb::EdgeRecord> other_copy() const {
    rivize::Txn txn = other_store->begin();
    return must(get_edge({txn, *other_store, kOther}, kEdge));
  }

  static inline const Uuid16 kEdge = filled_uuid(0xee);

  storage::TestStore other_store{storage::test_store_options(disk)};
  AppliedShard other{*other_store, kOther};
  uint64_t next_to_deliver = 0;
};

TEST_F(Mirrors, ADeletedEdgeLeavesNothingOnTheOtherShard) {
  const storage::ShardRows before = live_rows(*other_store, kOther);
  ASSERT_OK(apply({pb::Effect::put_edge(edge_to_other())}));
  deliver_outbox();
  pb::EdgeRecord copy = edge_to_other();
  copy.group_id.clear();
  copy.dst_shard.reset();
  copy.routing_epoch.reset();
  EXPECT_EQ(other_copy(), copy);

  ASSERT_OK(apply({pb::Effect::delete_edge({.edge_uuid = kEdge.to_bytes()})}));
  const std::optional<Bytes> queued = store.get(Cf::kSOutbox, keys::outbox_key(kShard, 1));
  EXPECT_EQ(queued, hex_bytes("08 05 12 14 22 12 0A 10") + kEdge.to_bytes());
  deliver_outbox();
  EXPECT_EQ(live_rows(*other_store, kOther), before);
}

TEST_F(Mirrors, AnEdgeThatMovesHomeLeavesTheOtherShard) {
  ASSERT_OK(apply({put_entity(kBob, "Bob"), pb::Effect::put_edge(edge_to_other())}));
  deliver_outbox();
  EXPECT_TRUE(other_copy());
  ASSERT_OK(apply({pb::Effect::put_edge(edge(kEdge, kAda, kBob))}));
  deliver_outbox();
  EXPECT_FALSE(other_copy());
}

TEST_F(Mirrors, AShardKeepsTheEdgesItOwns) {
  ASSERT_OK(other.apply({pb::Effect::put_edge(edge(kEdge, kBob, kBob, "owned"))}));
  const storage::ShardRows before = live_rows(*other_store, kOther);
  ASSERT_OK(apply({pb::Effect::put_edge(edge_to_other()),
                   pb::Effect::delete_edge({.edge_uuid = kEdge.to_bytes()})}));
  deliver_outbox();
  EXPECT_EQ(next_to_deliver, 2);
  EXPECT_EQ(live_rows(*other_store, kOther), before);
}

TEST_F(Mirrors, OneThatHadNoEffectNeedsRepairOnceItCanHaveOne) {
  const auto needs_repair = [&](const pb::MirrorOut& mirror) {
    return must(mirror_needs_repair(*other_store, kOther, mirror));
  };
  const Uuid16 eve = filled_uuid(0xe1);
  pb::EdgeRecord to_eve = edge_to_other();
  to_eve.dst = eve.to_bytes();
  const pb::MirrorOut put = inverse_edge_mirror(kOther, to_eve, "RELATES_TO");
  const pb::MirrorOut removal = edge_deletion_mirror(kOther, kEdge);

  ASSERT_OK(other.apply({pb::Effect::mirror(put)}));
  EXPECT_FALSE(needs_repair(put));
  ASSERT_OK(other.apply({put_entity(eve, "Eve")}));
  EXPECT_TRUE(needs_repair(put));
  EXPECT_FALSE(needs_repair(removal));
  ASSERT_OK(other.apply({pb::Effect::mirror(put)}));
  EXPECT_FALSE(needs_repair(put));
  EXPECT_TRUE(needs_repair(removal));

  // The other shard's own edge of that uuid stays, whatever arrives.
  ASSERT_OK(other.apply({pb::Effect::mirror(removal)}));
  ASSERT_OK(other.apply({pb::Effect::put_edge(edge(kEdge, kBob, eve))}));
  EXPECT_FALSE(needs_repair(removal));
}

TEST_F(Mirrors, TheTypeOfALandedEdgeIsKnownByItsName) {
  // The same id is another type over there.
  ASSERT_OK(other.apply(pb::EffectsBatch{.interned_etypes = {{"HATES", 6}}}));
  pb::EdgeRecord record = edge_to_other();
  record.etype = 6;
  pb::EdgeRecord second = record;
  second.edge_uuid = filled_uuid(0xef).to_bytes();
  ASSERT_OK(log.apply(
      pb::EffectsBatch{.effects = {pb::Effect::put_edge(record), pb::Effect::put_edge(second)},
                       .interned_etypes = {{"LOVES", 6}}}));
  deliver_outbox();

  rivize::Txn txn = other_store->begin();
  EXPECT_EQ(other_store->names().etype_id("LOVES"), 7);
  EXPECT_EQ(other_copy()->etype, 7);
  EXPECT_EQ(must(get_edge({txn, *other_store, kOther}, filled_uuid(0xef)))->etype, 7);
}

TEST_F(Mirrors, WhatIsForAnotherShardTravelsOn) {
  const pb::MirrorOut mirror{.target_shard = 9, .effect = put_entity(kBob, "Bob")};
  ASSERT_OK(apply({pb::Effect::mirror(mirror), pb::Effect::mirror(mirror)}));
  EXPECT_THAT(must(scan_outbox(*store, kShard, 0)),
              ElementsAre(OutboxRow{0, mirror}, OutboxRow{1, mirror}));
  EXPECT_EQ(store.get(Cf::kSMeta, keys::meta_key(kShard, storage::MetaTag::kOutboxSeq)),
            hex_bytes("02 00 00 00 00 00 00 00"));
}

// An outbox row that its reader cannot decode would never be delivered, nor any row behind it.
TEST_F(Mirrors, WhatNestsTooDeeplyToBeDeliveredIsRejected) {
  const auto nested = [&](int levels) {
    pb::PValue value = pb::PValue::int_value(1);
    while (levels-- > 0) {
      pb::PList list;
      list.items.push_back(std::move(value));
      value = pb::PValue::list_value(std::move(list));
    }
    pb::EdgeRecord record = edge_to_other();
    record.attributes = {{"a", std::move(value)}};
    return apply({pb::Effect::put_edge(record)});
  };
  EXPECT_OK(nested(40));
  EXPECT_EQ(error_text(nested(47)), "invalid effects batch: mirror nests too deeply");
}

TEST_F(Mirrors, TrimmingRemovesTheRowsBelowANumber) {
  std::vector<pb::Effect> effects(
      6, pb::Effect::mirror({.target_shard = 9, .effect = put_entity(kBob, "")}));
  ASSERT_OK(apply(effects));
  const auto trim = [&](uint64_t upto) {
    must(apply({pb::Effect::trim_outbox({.upto_seq = upto})}));
    return must(scan_outbox(*store, kShard, 0));
  };
  EXPECT_THAT(trim(0), SizeIs(6));
  EXPECT_EQ(trim(3).front().seq, 3);
  EXPECT_THAT(trim(3), SizeIs(3));
  EXPECT_THAT(trim(6), IsEmpty());

  // Sequence numbers are not reused.
  ASSERT_OK(apply({effects[0]}));
  EXPECT_EQ(trim(0).front().seq, 6);
}

}  // namespace
}  // namespace kelbrant::graph
