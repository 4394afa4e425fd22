#include "graph/apply/wipe_rows.h"

#include <thread>

#include "graph/apply/testing/apply_fixture.h"
#include "graph/records.h"

namespace kelbrant::graph {
namespace {

using testing::IsEmpty;

class WipedRows : public ApplyTest {
 protected:
  static pb::Effect wipe(uint32_t family, const std::vector<Key>& rows) {
    pb::WipeRows effect{.family = family};
    for (const Key& key : rows) effect.keys.emplace_back(key.view().substr(keys::kShardSize));
    return pb::Effect::wipe_rows(std::move(effect));
  }
  static pb::Effect wipe(Cf family, const std::vector<Key>& rows) {
    return wipe(std::to_underlying(family), rows);
  }
};

TEST_F(WipedRows, TakeNothingThatOthersRelyOn) {
  const Uuid16 element = filled_uuid(1);
  const std::pair<Cf, Key> refused[] = {
      {Cf::kGOut, keys::out_prefix(kShard, element)},
      {Cf::kSMeta, keys::meta_key(kShard, storage::MetaTag::kAppliedIndex)},
      {Cf::kXRange, keys::range_key(kShard, 1, "x", storage::ElementKind::kNode, element)},
      {Cf::kTStat, keys::stat_corpus_key(kShard, 1)},
      {Cf::kDDocid, keys::docid_reverse_key(kShard, 1)},
  };
  for (const auto& [family, key] : refused) {
    EXPECT_EQ(error_text(apply({wipe(family, {key})})),
              "invalid effects batch: row cannot be wiped by itself");
  }
  EXPECT_EQ(error_text(apply({wipe(99, {keys::node_key(kShard, element)})})),
            "invalid effects batch: wiped rows are of an unknown family");
  const Key of_pack = keys::pack_record_key(kShard, 1, storage::ElementKind::kNode, element);
  EXPECT_EQ(error_text(apply({wipe(Cf::kPackIndex, {of_pack})})),
            immutable_pack_record().message());
}

// Names and words are part of keys, which may so be very long.
TEST_F(WipedRows, MayHaveKeysOfAMegabyte) {
  const std::string word(1'000'000, 'x');
  ASSERT_OK(apply({put_entity(kAda, word, "g"),
                   pb::Effect::put_unique_entity(
                       {.group_id = "g", .normalized_name = word, .uuid = kAda.to_bytes()})}));
  EXPECT_TRUE(store.get(Cf::kTPost, keys::post_key(kShard, 1, word, kAda)));
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "g", word)), kAda);
  ASSERT_OK(apply({wipe(Cf::kGNode, {keys::node_key(kShard, kAda)}),
                   wipe(Cf::kXRange, {keys::unique_entity_key(kShard, "g", word)})}));
  EXPECT_THAT(live_rows(*store), IsEmpty());
}

// The learning threads of a node write rows that a wipe removes. Neither may stop the other.
TEST_F(WipedRows, GoWhileOthersWriteStatistics) {
  const GroupDigest group = storage::group_digest("g");
  std::atomic<bool> done = false;
  std::thread writer([&] {
    for (uint64_t i = 0; !done; i = (i + 1) % 100) {
      rivize::Txn txn = store->begin();
      must(txn.put((*store)[Cf::kStats], keys::stats_key(kShard, group, numbered_uuid(i)), "x"));
      (void)txn.commit();
    }
  });
  std::vector<pb::Effect> nodes;
  std::vector<Key> rows;
  for (uint64_t i = 0; i < 100; ++i) {
    nodes.push_back(put_entity(numbered_uuid(i), "Ada"));
    rows.push_back(keys::node_key(kShard, numbered_uuid(i)));
  }
  for (int round = 0; round < 20; ++round) {
    EXPECT_OK(apply(nodes));
    EXPECT_OK(apply({wipe(Cf::kGNode, rows)}));
  }
  done = true;
  writer.join();
}

}  // namespace
}  // namespace kelbrant::graph
