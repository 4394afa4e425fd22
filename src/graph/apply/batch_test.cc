#include "graph/apply/batch.h"

#include "graph/apply/testing/apply_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::MetaTag;
using storage::shard_rows;
using storage::ShardRows;

class BatchTest : public ApplyTest {
 protected:
  Bytes meta(MetaTag tag) const {
    return store.get(Cf::kSMeta, keys::meta_key(kShard, tag)).value_or("none");
  }

  // The rows but for those of the marker, which moves with every entry.
  ShardRows rows_beside_marker() const {
    ShardRows rows = shard_rows(store, kShard);
    for (const MetaTag tag : {MetaTag::kAppliedIndex, MetaTag::kAppliedLogId}) {
      rows.erase({Cf::kSMeta, keys::meta_key(kShard, tag).to_bytes()});
    }
    return rows;
  }

  Result<ApplyReply> apply_at(uint64_t index, const pb::EffectsBatch& batch) {
    return machine.apply_committed(*store, kShard, AppliedMarker::of_entry(index, 3), batch);
  }

  StateMachine machine;
};

TEST_F(BatchTest, ARepeatedRequestIsAnsweredAndNotAppliedAgain) {
  constexpr int64_t kDayUs = 86'400'000'000;
  pb::EffectsBatch batch{.shard_id = kShard,
                         .request_id = "request",
                         .created_at_us = 5,
                         .effects = {put_entity(kAda, "Ada")}};
  EXPECT_EQ(apply_at(17, batch), (ApplyReply{17, 1}));
  EXPECT_EQ(meta(MetaTag::kAppliedIndex), hex_bytes("11 00 00 00 00 00 00 00"));
  EXPECT_EQ(meta(MetaTag::kAppliedLogId), hex_bytes("08 03 18 11"));
  EXPECT_EQ(meta(MetaTag::kMembership), "none");
  const ShardRows rows = rows_beside_marker();

  batch.created_at_us = 4 + kDayUs;
  EXPECT_EQ(apply_at(18, batch), (ApplyReply{17, 1}));
  EXPECT_EQ(must(read_applied_index(*store, kShard)), 18);
  EXPECT_EQ(rows_beside_marker(), rows);

  batch.created_at_us = 5 + kDayUs;
  EXPECT_EQ(apply_at(19, batch), (ApplyReply{19, 1}));
}

TEST_F(BatchTest, ABatchThatFailsAnywhereChangesNothing) {
  ASSERT_OK(apply({put_entity(kAda, "Ada")}));
  const ShardRows rows = shard_rows(store, kShard);
  const auto attempt = [&](pb::EffectsBatch batch) {
    batch.shard_id = kShard;
    const std::string error = error_text(apply_at(50, batch));
    EXPECT_EQ(shard_rows(store, kShard), rows) << error;
    return error;
  };
  EXPECT_EQ(attempt({.effects = {put_entity(kBob, "Bob"), put_entity(kAda, "Eve"), {}}}),
            "effect has no op set");
  EXPECT_EQ(attempt({.interned = {{"Robot", 300}},
                     .effects = {put_entity(kBob, "Bob"),
                                 pb::Effect::delete_trigger_sub({.sub_uuid = "x"})}}),
            "invalid effects batch: uuid is not 16 bytes");
  EXPECT_EQ(store->names().label_name(300), std::nullopt);
  EXPECT_EQ(attempt({.write_origin = pb::WriteOrigin{3}}), "unknown write origin: 3");
  EXPECT_EQ(error_text(apply_at(50, {.shard_id = 9})),
            "batch shard_id 9 does not match target shard 7");
}

TEST_F(BatchTest, ANameKeepsItsIdAndAnIdItsName) {
  ASSERT_OK(log.apply({.interned = {{"Topic", 6}}, .interned_etypes = {{"KNOWS", 7}}}));
  const ShardRows rows = rows_beside_marker();
  const pb::EffectsBatch contradictions[] = {
      {.interned = {{"Topic", 8}}},
      {.interned = {{"Other", 6}}},
      {.interned = {{"Entity", 8}}},
      {.interned = {{"Other", 1}}},
      {.interned = {{"A", 8}, {"B", 8}}},
      {.interned = {{"Far", 65'535}}},
      {.interned = {{"Fine", 8}}, .interned_etypes = {{"KNOWS", 9}}},
  };
  for (const pb::EffectsBatch& batch : contradictions) {
    EXPECT_EQ(error_text(log.apply(batch)),
              "invalid effects batch: schema assignment conflicts with the stored map");
  }
  // A repetition is none.
  ASSERT_OK(log.apply({.interned = {{"Entity", 1}, {"Topic", 6}}}));
  EXPECT_EQ(rows_beside_marker(), rows);
  EXPECT_EQ(store->names().label_id("Topic"), 6);
  EXPECT_EQ(store->names().label_id("Fine"), storage::SchemaRegistry::kUnknown);
  // Labels and edge types are told apart, so these may share an id.
  ASSERT_OK(log.apply({.interned = {{"Other", 7}}}));
  EXPECT_EQ(store->names().label_name(7), "Other");
  EXPECT_EQ(store->names().etype_name(7), "KNOWS");
}

class Preflight : public ApplyTest {
 protected:
  std::string check(std::vector<pb::Effect> effects) {
    const pb::EffectsBatch batch{.shard_id = kShard, .effects = std::move(effects)};
    return error_text(log.machine().preflight(*store, kShard, batch));
  }

  // A megabyte of text.
  static pb::Effect node_with_words(uint64_t number, uint32_t different) {
    pb::Effect effect = put_entity(numbered_uuid(number), "");
    std::string& text = effect.op.put_node()->summary;
    while (text.size() < 1'000'000) {
      for (uint32_t word = 0; word < different && text.size() < 1'000'000; ++word) {
        text += std::to_string(100'000 + word) + ' ';
      }
    }
    return effect;
  }
};

TEST_F(Preflight, RefusesWhatReplicasCouldNotHold) {
  const std::string too_large = too_large_write().message();
  const storage::ShardRows before = storage::shard_rows(*store, kShard);

  // The words count, and not how often each comes.
  std::vector<pb::Effect> few_words, many_words;
  for (uint64_t i = 0; i < 7; ++i) {
    few_words.push_back(node_with_words(i, 10));
    many_words.push_back(node_with_words(i, 200'000));
  }
  EXPECT_EQ(check(few_words), kNoError);
  EXPECT_EQ(check(many_words), too_large);
  EXPECT_EQ(storage::shard_rows(*store, kShard), before);
  EXPECT_EQ(error_text(apply(many_words)), too_large);
}

TEST_F(Preflight, FindsWhatWouldStopTheShard) {
  const Uuid16 uuid = filled_uuid(0xee);
  ASSERT_OK(apply({put_entity(kAda, "Ada"), pb::Effect::put_edge(edge(uuid, kAda, kAda))}));
  store.remove(Cf::kGEdge, keys::edge_key(kShard, uuid));
  EXPECT_EQ(check({pb::Effect::delete_node({.uuid = kAda.to_bytes(), .detach = true})}),
            "malformed data: active edge history has no edge record");
}

}  // namespace
}  // namespace kelbrant::graph
