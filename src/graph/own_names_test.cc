#include "graph/own_names.h"

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

class OwnNames : public ShardTest {
 protected:
  std::string check(pb::EffectsBatch batch) const {
    return error_text(in_txn(check_new_names, batch));
  }
};

TEST_F(OwnNames, ComeFirst) {
  const pb::EffectsBatch batch = must(in_txn(own_names_batch));
  EXPECT_EQ(batch.interned.size(), kOwnLabels.size());
  EXPECT_EQ(batch.interned_etypes.size(), kOwnEtypes.size());
  must(in_txn(SchemaRegistry::persist_interned, batch.interned, batch.interned_etypes));
  EXPECT_EQ(must(in_txn(own_names_batch)), (pb::EffectsBatch{.shard_id = kShard}));
}

TEST_F(OwnNames, HaveTheLastIdsToThemselves) {
  const std::string refusal = "invalid effects batch: " + std::string(kNoMoreNames);
  const auto landing = [](std::string type) {
    return pb::EffectsBatch{
        .effects = {pb::Effect::mirror({.target_shard = kShard, .etype_name = std::move(type)})}};
  };
  EXPECT_EQ(check(landing("NEW")), kNoError);

  must(in_txn(SchemaRegistry::persist_interned, SchemaRegistry::Assignments(),
              SchemaRegistry::Assignments{{"LAST", kMaxCallerSchemaId}}));
  EXPECT_EQ(check(landing("NEW")), refusal);
  EXPECT_EQ(check(landing("LAST")), kNoError);
  EXPECT_EQ(check(landing("SAME_AS")), kNoError);

  constexpr uint32_t kNext = kMaxCallerSchemaId + 1;
  EXPECT_EQ(check({.interned = {{"New", kNext}}}), refusal);
  EXPECT_EQ(check({.interned_etypes = {{"Goal", kNext}}}), refusal);
  EXPECT_EQ(check({.interned = {{"Goal", kNext}}}), kNoError);
}

}  // namespace
}  // namespace kelbrant::graph
