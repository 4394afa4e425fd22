#include "graph/apply/merge.h"

#include "base/text/hex.h"
#include "graph/apply/testing/apply_fixture.h"
#include "graph/apply/testing/open_batch.h"
#include "graph/records.h"
#include "graph/text/fields.h"
#include "storage/pvalue.h"

namespace kelbrant::graph {
namespace {

using storage::Value;
using testing::ElementsAre;

class Merging : public ApplyTest {
 protected:
  static inline const Uuid16 kLoser = filled_uuid(0x0a);
  static inline const Uuid16 kWinner = filled_uuid(0x0b);
  static inline const Uuid16 kFriend = filled_uuid(0x0c);

  void SetUp() override {
    ASSERT_OK(apply({put_entity(kLoser, "ACME Inc."), put_entity(kWinner, "ACME"),
                     put_entity(kFriend, "Ada")}));
  }

  static pb::EdgeRecord fact(const Uuid16& src, const Uuid16& dst) {
    return edge(filled_uuid(0xe0), src, dst, "works at");
  }

  static pb::Effect merge(std::vector<Uuid16> losers = {kLoser}, std::string group = "g") {
    pb::MergeEntities effect{.group_id = std::move(group), .winner_uuid = kWinner.to_bytes()};
    for (const Uuid16& loser : losers) effect.loser_uuids.push_back(loser.to_bytes());
    return pb::Effect::merge_entities(std::move(effect));
  }

  std::optional<pb::NodeRecord> node(const Uuid16& uuid) const {
    return must(in_txn(get_node, uuid));
  }
  std::optional<pb::EdgeRecord> stored_edge(const Uuid16& uuid) const {
    return must(in_txn(get_edge, uuid));
  }
};

TEST_F(Merging, AFactKeepsItsUuidAndAllThatHangsOnIt) {
  pb::EdgeRecord record = fact(kFriend, kLoser);
  const Uuid16 uuid = Uuid16::load(record.edge_uuid.data());
  const Key vector = keys::vec_key(kShard, 1, uuid);
  ASSERT_OK(apply({pb::Effect::put_edge(record), set_vector(uuid, 1)}));
  const std::optional<Bytes> before = store.get(Cf::kVVec, vector);
  ASSERT_TRUE(before);
  ASSERT_OK(apply({merge()}));

  record.dst = kWinner.to_bytes();
  EXPECT_EQ(stored_edge(uuid), record);
  EXPECT_EQ(store.get(Cf::kVVec, vector), before);

  // Repeated, the merge changes nothing but the place in the log.
  storage::ShardRows rows = storage::shard_rows(*store, kShard);
  ASSERT_OK(apply({merge()}));
  for (const auto tag : {storage::MetaTag::kAppliedIndex, storage::MetaTag::kAppliedLogId}) {
    const Key key = keys::meta_key(kShard, tag);
    rows[{Cf::kSMeta, key.to_bytes()}] = *store.get(Cf::kSMeta, key);
  }
  EXPECT_EQ(storage::shard_rows(*store, kShard), rows);
}

// The shard looks as if the winner had had all edges from the start.
TEST_F(Merging, EveryKindOfEdgeMovesWithItsRows) {
  const Uuid16 second_loser = filled_uuid(0x0d);
  const auto edges = [&](const Uuid16& a, const Uuid16& b) {
    return std::vector{pb::Effect::put_edge(edge(filled_uuid(0xe1), a, a)),
                       pb::Effect::put_edge(edge(filled_uuid(0xe2), a, kFriend)),
                       pb::Effect::put_edge(edge(filled_uuid(0xe3), b, kFriend)),
                       pb::Effect::put_edge(fact(a, b))};
  };
  const auto merged_nodes = [&] {
    return std::vector{put_entity(kWinner, "ACME"), put_entity(kFriend, "Ada")};
  };
  ASSERT_OK(apply({put_entity(second_loser, "ACME")}));
  ASSERT_OK(apply(edges(kLoser, second_loser)));
  ASSERT_OK(apply({merge({second_loser, kLoser, kLoser})}));

  const storage::TestStore fresh_store(storage::test_store_options(disk));
  AppliedShard fresh(*fresh_store, kShard);
  ASSERT_OK(fresh.apply(merged_nodes()));
  ASSERT_OK(fresh.apply(edges(kWinner, kWinner)));
  const auto edge_rows = [](const Store& store) {
    storage::ShardRows rows = live_rows(store);
    std::erase_if(rows, [](const auto& row) {
      static const std::set<Cf> kOfNodes = {Cf::kGNode,  Cf::kXLabel, Cf::kXGroup,
                                            Cf::kXRange, Cf::kTPost,  Cf::kTStat};
      return kOfNodes.contains(row.first.first);
    });
    return rows;
  };
  EXPECT_EQ(edge_rows(*store), edge_rows(*fresh_store));
}

// Not only after all have moved, which may take more memory than there is.
TEST_F(Merging, StopsAtTheEdgeThatWouldWriteTooMuch) {
  const Uuid16 first = filled_uuid(0xe1), second = filled_uuid(0xe2);
  ASSERT_OK(apply({pb::Effect::put_edge(edge(first, kFriend, kLoser)),
                   pb::Effect::put_edge(edge(second, kFriend, kLoser))}));
  OpenBatch batch(*store, kShard);
  batch.ctx.omitted_writes = kMaxWrites;
  EXPECT_EQ(error_text(merge_entities(batch.ctx, *merge().op.merge_entities())),
            too_large_write().message());
  const auto target = [&](const Uuid16& uuid) {
    return must(get_edge({batch.txn, *store, kShard}, uuid))->dst;
  };
  EXPECT_EQ(target(first), kWinner.to_bytes());
  EXPECT_EQ(target(second), kLoser.to_bytes());
}

TEST_F(Merging, LosersStayBehindMarkedAndTheWinnerTakesTheirNames) {
  pb::NodeRecord winner = *node(kWinner);
  winner.attributes = {
      {"aliases", storage::to_pvalue(Value(Value::List{Value("Road Runner Supplies"), Value(5)}))}};
  const Uuid16 nameless = filled_uuid(0x0d);
  pb::Effect put_nameless = put_entity(nameless, "");
  put_nameless.op.mutable_put_node().attributes = {
      {"aliases", storage::to_pvalue(Value(Value::List{Value("Coyote")}))}};
  pb::Effect claim = pb::Effect::put_unique_entity(
      {.group_id = "g", .normalized_name = "acme inc.", .uuid = kLoser.to_bytes()});
  ASSERT_OK(apply({pb::Effect::put_node(winner), put_nameless, claim, set_vector(kLoser, 0)}));
  ASSERT_OK(apply({merge({kLoser, nameless})}));

  EXPECT_EQ(storage::from_pvalue(node(kWinner)->attributes.at("aliases")),
            Value(Value::List{Value("ACME Inc."), Value("Coyote"), Value("Road Runner Supplies")}));
  EXPECT_EQ(node(kLoser)->attributes.at("superseded_by"),
            pb::PValue::string_value("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b"));
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "g", "acme inc.")), kWinner);
  EXPECT_FALSE(store.get(Cf::kVVec, keys::vec_key(kShard, 0, kLoser)));

  // The loser is out of the text index, so its deletion takes nothing from it.
  const auto text_rows = [&] {
    storage::ShardRows rows = live_rows(*store);
    std::erase_if(rows, [](const auto& row) {
      return row.first.first != Cf::kTPost && row.first.first != Cf::kTStat;
    });
    return rows;
  };
  const storage::ShardRows before = text_rows();
  // Dreams write to its record, too.
  pb::NodeRecord loser = *node(kLoser);
  loser.attributes.insert_or_assign("salience", pb::PValue::float_value(0.5));
  ASSERT_OK(apply({pb::Effect::put_node(loser)}));
  EXPECT_EQ(text_rows(), before);
  EXPECT_TRUE(
      store.get(Cf::kTPost, keys::post_key(kShard, fields::kNodeNameAndSummary, "inc", kWinner)));
  ASSERT_OK(apply({pb::Effect::delete_node({.uuid = kLoser.to_bytes()})}));
  EXPECT_EQ(text_rows(), before);
}

TEST_F(Merging, AnEdgeWithoutItsOtherEndStaysWhereItIs) {
  const pb::EdgeRecord record = fact(kFriend, kLoser);
  ASSERT_OK(apply({pb::Effect::put_edge(record),
                   pb::Effect::delete_node({.uuid = kFriend.to_bytes()}), merge()}));
  EXPECT_EQ(stored_edge(Uuid16::load(record.edge_uuid.data())), record);
}

TEST_F(Merging, ACopyOfAnotherShardsEdgeStaysWithinItsReach) {
  const pb::EdgeRecord record = fact(filled_uuid(0x77), kLoser);
  const auto land = [&](pb::Effect effect) {
    return pb::Effect::mirror({.target_shard = kShard, .effect = std::move(effect)});
  };
  ASSERT_OK(apply({land(pb::Effect::put_edge(record)), merge()}));
  const Uuid16 uuid = Uuid16::load(record.edge_uuid.data());
  EXPECT_EQ(stored_edge(uuid)->dst, kWinner.to_bytes());
  ASSERT_OK(apply({land(pb::Effect::delete_edge({.edge_uuid = record.edge_uuid}))}));
  EXPECT_FALSE(stored_edge(uuid));
}

TEST_F(Merging, WhatDoesNotFitIsRefusedAsAWhole) {
  const Uuid16 stranger = filled_uuid(0x0d), gone = filled_uuid(0x0e);
  ASSERT_OK(apply({put_entity(stranger, "ACME", "other")}));
  const storage::ShardRows before = storage::shard_rows(*store, kShard);
  const std::pair<pb::Effect, std::string_view> cases[] = {
      {merge({kLoser, kWinner}), "winner and loser sets intersect"},
      {merge({kLoser, gone}), "a loser uuid names no node on this shard"},
      {merge({kLoser, stranger}), "a loser is not in the command's group"},
      {merge({kLoser}, "other"), "winner is not in the command's group"},
  };
  for (const auto& [effect, reason] : cases) {
    EXPECT_EQ(error_text(apply({effect})),
              "invalid effects batch: MergeEntities: " + std::string(reason));
  }
  EXPECT_EQ(storage::shard_rows(*store, kShard), before);

  ASSERT_OK(apply({merge()}));
  const pb::Effect into_loser = pb::Effect::merge_entities(
      {.group_id = "g", .winner_uuid = kLoser.to_bytes(), .loser_uuids = {kFriend.to_bytes()}});
  EXPECT_EQ(error_text(apply({into_loser})),
            "invalid effects batch: MergeEntities: winner is itself superseded");
}

}  // namespace
}  // namespace kelbrant::graph
