#include "graph/apply/wipe.h"

#include <thread>

#include "graph/apply/testing/apply_fixture.h"
#include "graph/apply/testing/group_data.h"
#include "graph/queues/outbox.h"
#include "graph/queues/pending.h"
#include "graph/records.h"

namespace kelbrant::graph {
namespace {

using testing::IsEmpty;
using testing::SizeIs;

class Wiping : public ApplyTest {
 protected:
  static pb::Effect wipe(std::string group) {
    return pb::Effect::wipe_group({.group_id = std::move(group)});
  }
  static pb::Effect wipe(pb::WipeCategory category, std::string group = "") {
    return pb::Effect::wipe_data({.category = category, .group_id = std::move(group)});
  }

  static pb::Effect put_checkpoint(const Uuid16& episode, const Uuid16& session, std::string group,
                                   pb::EnrichState state = pb::EnrichState::kPending) {
    return pb::Effect::put_enrichment(
        {.episode_uuid = episode.to_bytes(),
         .checkpoint = pb::EnrichCheckpoint{
             .state = state, .session_uuid = session.to_bytes(), .group_id = std::move(group)}});
  }

  // Of `data_of("kept", 0x10)`.
  static Bytes detached_session(std::string_view group) {
    return keys::detached_session_key(kShard, group, uuid_in_data(0x10, 7)).to_bytes();
  }
};

TEST_F(Wiping, OneGroupLeavesTheOthersAsIfItHadNeverBeen) {
  const pb::Effect content_job =
      pb::Effect::put_dream_job({.job_uuid = filled_uuid(0xcc).to_bytes(),
                                 .job = pb::DreamJob{.scope = pb::DreamScope::content_id("gone")}});
  ASSERT_OK(apply(data_of("kept", 0x10)));
  ASSERT_OK(apply({content_job}));
  const storage::ShardRows before = live_rows(*store);

  const Uuid16 of_kept = uuid_in_data(0x10, 1), of_gone = uuid_in_data(0x20, 1);
  ASSERT_OK(apply(data_of("gone", 0x20)));
  ASSERT_OK(apply({pb::Effect::put_edge(edge(filled_uuid(0xee), of_kept, of_gone, "x", "kept"))}));
  for (const Uuid16& element : {of_gone, uuid_in_data(0x20, 3)}) {
    store.put(Cf::kStats, keys::stats_key(kShard, element), "local");
  }
  ASSERT_OK(apply({wipe("gone"), wipe("gone"), wipe("never")}));
  EXPECT_EQ(live_rows(*store), before);
  EXPECT_FALSE(store.get(Cf::kDDocid, keys::docid_key(kShard, of_gone)));
  EXPECT_FALSE(
      store.get(Cf::kCoherence, keys::coherence_key(kShard, storage::group_digest("gone"))));
}

TEST_F(Wiping, AllGroupsLeaveHistoriesAndTheStateOfTheLog) {
  pb::EdgeRecord remote = edge(filled_uuid(0xee), kAda, kBob);
  remote.dst_shard = 5;
  ASSERT_OK(apply(data_of("a", 0x10)));
  ASSERT_OK(apply(data_of("b", 0x20)));
  ASSERT_OK(apply({put_entity(kAda, "Ada"), pb::Effect::put_edge(remote)}));
  store.put(Cf::kVHnsw, keys::vhnsw_key(kShard, 0, storage::HnswTag::kHeader), "local");
  store.put(Cf::kDelegations, keys::delegation_key(kShard, "d"), "local");

  ASSERT_OK(apply({wipe("")}));
  storage::ShardRows rows = storage::shard_rows(*store, kShard);
  std::map<Cf, size_t> left;
  for (const auto& [place, value] : rows) ++left[place.first];
  const std::map<Cf, size_t> expected = {
      {Cf::kSMeta, left[Cf::kSMeta]}, {Cf::kSOutbox, 2},        {Cf::kVLog, 6 + 6},
      {Cf::kDelegations, 1},          {Cf::kGEdgeIncidence, 3},
  };
  EXPECT_EQ(left, expected);
  EXPECT_EQ(must(scan_outbox(*store, kShard, 1)).at(0).mirror.effect,
            pb::Effect::delete_edge({.edge_uuid = remote.edge_uuid}));

  // The same data may come back.
  ASSERT_OK(apply(data_of("a", 0x10)));
  ASSERT_OK(apply({wipe("")}));
  EXPECT_THAT(must(scan_outbox(*store, kShard, 0)), SizeIs(2));
}

TEST_F(Wiping, ACategoryLeavesTheRest) {
  using enum pb::WipeCategory;
  struct Case {
    pb::WipeCategory category;
    std::string group;
    std::set<Cf> emptied;
    std::set<Cf> reduced;
  };
  const Case cases[] = {
      {kEnrichment, "", {Cf::kEnrichment, Cf::kEnrichPending}, {}},
      {kEnrichment, "a", {}, {Cf::kEnrichment, Cf::kEnrichPending}},
      {kDreams, "", {Cf::kDreamJobs}, {}},
      {kDreams, "a", {}, {Cf::kDreamJobs}},
      {kVectors, "", {Cf::kVVec}, {}},
      {kVectors, "a", {}, {Cf::kVVec}},
      {kPostings, "a", {Cf::kTPost, Cf::kTStat}, {}},
      {kUnspecified, "a", {}, {}},
      {pb::WipeCategory{99}, "", {}, {}},
  };
  const auto counts = [&] {
    std::map<Cf, size_t> counts;
    for (const auto& [place, value] : live_rows(*store)) {
      const auto& [family, key] = place;
      const bool is_detached =
          family == Cf::kXRange &&
          key.starts_with(keys::range_prefix(kShard, keys::kDetachedSessionIndex).view());
      if (!is_detached) ++counts[family];
    }
    return counts;
  };
  for (const Case& wiped : cases) {
    SCOPED_TRACE(wire::debug_text(wiped.category) + " " + wiped.group);
    ASSERT_OK(apply(data_of("a", 0x10)));
    ASSERT_OK(apply(data_of("b", 0x20)));
    std::map<Cf, size_t> expected = counts();
    for (const Cf family : wiped.emptied) expected.erase(family);
    for (const Cf family : wiped.reduced) expected[family] /= 2;
    ASSERT_OK(apply({wipe(wiped.category, wiped.group)}));
    EXPECT_EQ(counts(), expected);
  }
  EXPECT_EQ(error_text(apply({pb::Effect::wipe_data({.pack_scope_id = 1})})),
            "invalid effects batch: ordinary WipeData cannot carry Pack scope authority");
}

TEST_F(Wiping, AGroupTakesItsTurnsAlsoAfterItsCheckpoints) {
  for (const std::string checkpoints_of : {"gone", ""}) {
    ASSERT_OK(apply(data_of("kept", 0x10)));
    const storage::ShardRows before = live_rows(*store);
    ASSERT_OK(apply(data_of("gone", 0x20)));
    ASSERT_OK(apply({wipe(pb::WipeCategory::kEnrichment, checkpoints_of), wipe("gone")}));
    // All of these are back as they were.
    ASSERT_OK(apply(data_of("kept", 0x10)));
    storage::ShardRows after = live_rows(*store);
    EXPECT_EQ(after.erase({Cf::kXRange, detached_session("kept")}), checkpoints_of.empty());
    EXPECT_EQ(after, before);
    ASSERT_OK(apply({wipe("kept")}));
    EXPECT_THAT(live_rows(*store), IsEmpty());
  }
}

// The uuids of episodes are derived from their content, and the request ids of their stages from
// the uuids. An episode that is stored again after a wipe must not be taken for done.
TEST_F(Wiping, TheSameEpisodesCanBeEnrichedAgain) {
  const Uuid16 session = filled_uuid(7);
  const Uuid16 finished = filled_uuid(1), waiting = filled_uuid(2);
  const auto advance = [&](const Uuid16& episode, pb::EnrichState state) {
    const Bytes request_id =
        "en" + episode.to_bytes() + static_cast<char>(std::to_underlying(state));
    return must(log.apply(
                    pb::EffectsBatch{.request_id = request_id,
                                     .created_at_us = 1'000'000,
                                     .effects = {put_checkpoint(episode, session, "g", state)}}))
        .applied_index;
  };
  PendingLanes lanes(*store, kShard);
  uint64_t last_index = 0;
  const auto ingest_and_enrich = [&] {
    ASSERT_OK(
        apply({put_checkpoint(finished, session, "g"), put_checkpoint(waiting, session, "g")}));
    for (const auto state : {pb::EnrichState::kContextRetrieved, pb::EnrichState::kEnriched}) {
      const uint64_t index = advance(finished, state);
      EXPECT_GT(index, last_index);
      last_index = index;
    }
    const std::vector<PendingFrontier> frontier = must(lanes.pending_frontier());
    ASSERT_THAT(frontier, SizeIs(1));
    EXPECT_EQ(frontier[0].episode, waiting);
    EXPECT_EQ(must(lanes.pending_backlog("", 10)).at(0).pending, 1);
  };
  for (const pb::Effect& effect : {wipe("g"), wipe(""), wipe(pb::WipeCategory::kEnrichment, "g"),
                                   wipe(pb::WipeCategory::kEnrichment)}) {
    ingest_and_enrich();
    ASSERT_OK(apply({effect}));
    EXPECT_THAT(must(lanes.pending_frontier()), IsEmpty());
  }
  ingest_and_enrich();
}

TEST_F(Wiping, RowByRowTakesNothingThatOthersRelyOn) {
  const Uuid16 element = filled_uuid(1);
  const auto wipe_row = [&](uint32_t family, const Key& key) {
    return error_text(apply({pb::Effect::wipe_rows(
        {.family = family, .keys = {Bytes(key.view().substr(keys::kShardSize))}})}));
  };
  const std::pair<Cf, Key> refused[] = {
      {Cf::kGOut, keys::out_prefix(kShard, element)},
      {Cf::kSMeta, keys::meta_key(kShard, storage::MetaTag::kAppliedIndex)},
      {Cf::kXRange, keys::range_key(kShard, 1, "x", storage::ElementKind::kNode, element)},
      {Cf::kTStat, keys::stat_corpus_key(kShard, 1)},
      {Cf::kDDocid, keys::docid_reverse_key(kShard, 1)},
  };
  for (const auto& [family, key] : refused) {
    EXPECT_EQ(wipe_row(std::to_underlying(family), key),
              "invalid effects batch: row cannot be wiped by itself");
  }
  EXPECT_EQ(wipe_row(99, keys::node_key(kShard, element)),
            "invalid effects batch: wiped rows are of an unknown family");
  EXPECT_EQ(wipe_row(std::to_underlying(Cf::kPackIndex),
                     keys::pack_record_key(kShard, 1, storage::ElementKind::kNode, element)),
            GraphError::immutable_pack_record().message());
}

// Names and words are part of keys, which may so be very long.
TEST_F(Wiping, WorksForKeysOfAMegabyte) {
  const std::string word(1'000'000, 'x');
  ASSERT_OK(apply({put_entity(kAda, word, "g"),
                   pb::Effect::put_unique_entity(
                       {.group_id = "g", .normalized_name = word, .uuid = kAda.to_bytes()})}));
  EXPECT_TRUE(store.get(Cf::kTPost, keys::post_key(kShard, 1, word, kAda)));
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "g", word)), kAda);
  ASSERT_OK(apply({wipe("g")}));
  EXPECT_THAT(live_rows(*store), IsEmpty());
}

// The learning threads of a node write rows that a wipe removes. Neither may stop the other.
TEST_F(Wiping, GoesOnWhileOthersWriteStatistics) {
  std::atomic<bool> done = false;
  std::thread writer([&] {
    for (uint64_t i = 0; !done; i = (i + 1) % 100) {
      rivize::Txn txn = store->begin();
      must(txn.put((*store)[Cf::kStats], keys::stats_key(kShard, numbered_uuid(i)), "x"));
      (void)txn.commit();
    }
  });
  std::vector<pb::Effect> nodes;
  for (uint64_t i = 0; i < 100; ++i) nodes.push_back(put_entity(numbered_uuid(i), "Ada"));
  for (int round = 0; round < 20; ++round) {
    EXPECT_OK(apply(nodes));
    EXPECT_OK(apply({wipe(round % 2 == 0 ? "g" : "")}));
  }
  done = true;
  writer.join();
}

}  // namespace
}  // namespace kelbrant::graph
