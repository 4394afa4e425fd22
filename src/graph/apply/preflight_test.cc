#include "graph/apply/preflight.h"

#include "graph/apply/testing/apply_fixture.h"

namespace kelbrant::graph {
namespace {

class Preflight : public ApplyTest {
 protected:
  std::string check(std::vector<pb::Effect> effects) {
    const pb::EffectsBatch batch{.shard_id = kShard, .effects = std::move(effects)};
    return error_text(preflight(log.machine(), *store, kShard, batch, pb::WriteOrigin::kNormal));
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

  std::vector<pb::Effect> long_names(17, put_entity(kAda, std::string(1'000'000, 'x')));
  EXPECT_EQ(check(long_names), too_large);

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
            "malformed data: an edge has no record");
}

}  // namespace
}  // namespace kelbrant::graph
