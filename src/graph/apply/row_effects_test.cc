#include "graph/apply/row_effects.h"

#include <bit>

#include "graph/apply/attributes.h"
#include "graph/apply/testing/apply_fixture.h"
#include "graph/learning/transitions.h"
#include "graph/records.h"

namespace kelbrant::graph {
namespace {

using pb::Effect;
using pb::EnrichState;

class RowEffects : public ApplyTest {
 protected:
  size_t waiting() const {
    return std::ranges::count(storage::shard_rows(store, kShard), Cf::kEnrichPending,
                              [](const auto& row) { return row.first.first; });
  }
};

TEST_F(RowEffects, AGroupForgetsTheOldestOfVeryManySessions) {
  const auto session = [](uint8_t number) {
    Uuid16 uuid = kAda;
    uuid.bytes.back() = number;
    return uuid;
  };
  const auto search = [&](uint8_t number, const std::string& group = "g") {
    ASSERT_OK(apply({Effect::put_context_manifest({.session_uuid = session(number).to_bytes(),
                                                   .manifest = pb::ContextManifest(),
                                                   .group_id = group})}));
  };
  const auto is_known = [&](uint8_t number, std::string_view group = "g") {
    return must(in_txn(get_context_manifest, group, session(number))).has_value();
  };
  for (uint8_t number = 0; number < 64; ++number) search(number);
  search(0);
  search(1, "another");
  search(64);
  EXPECT_FALSE(is_known(1));
  EXPECT_TRUE(is_known(1, "another"));
  for (uint8_t number = 0; number <= 64; ++number) EXPECT_TRUE(number == 1 || is_known(number));
}

TEST_F(RowEffects, EachMessageBecomesItsRow) {
  const Bytes a = kAda.to_bytes(), b = kBob.to_bytes();
  const Bytes nonce(32, 'n');
  const Bytes shard = hex_bytes("00000007");
  const Bytes group = storage::group_digest("g").to_bytes();
  const struct {
    Effect effect;
    Cf family;
    Bytes key;
    Bytes value;
  } cases[] = {
      {Effect::put_challenge({.challenge = pb::Challenge{.nonce = nonce}}), Cf::kChallenges,
       shard + nonce, hex_bytes("0a 20") + nonce},
      {Effect::put_dream_coeffs({.group_id = "g", .coeffs = pb::DreamCoeffs()}), Cf::kDreamJobs,
       shard + "\xff" + group, ""},
      {Effect::put_dream_job({.job_uuid = a, .job = pb::DreamJob()}), Cf::kDreamJobs, shard + a,
       ""},
      {Effect::put_context_manifest(
           {.session_uuid = a, .manifest = pb::ContextManifest(), .group_id = "g"}),
       Cf::kContextManifest, shard + group + a, hex_bytes("0000000000000004")},
      {Effect::put_p_trans_m({.from_uuid = a, .to_uuid = b, .count = 300}), Cf::kPTransM,
       shard + a + b, hex_bytes("ac 02")},
      {Effect::put_fusion_weights({.group_id = "g", .weights = pb::FusionWeights()}), Cf::kFusionW,
       shard + group, ""},
      {Effect::put_trigger_sub({.sub = pb::TriggerSub{.sub_uuid = b}}), Cf::kTrigSubs, shard + b,
       hex_bytes("0a 10") + b},
      {Effect::put_tree_ordinal({.parent_uuid = a, .child_uuid = b, .ordinal = 258}), Cf::kOrdTree,
       shard + a + b, hex_bytes("00 00 01 02")},
      {Effect::append_session_message(
           {.session_uuid = a, .seq = 2, .message = pb::SessionMessage()}),
       Cf::kSessionBuffer, shard + a + hex_bytes("0000000000000002"), ""},
      {Effect::put_unique_entity({.group_id = "g1", .normalized_name = "alice", .uuid = a}),
       Cf::kXRange, shard + hex_bytes("ffff 00000002") + "g1alice", a},
  };
  for (const auto& [effect, family, key, value] : cases) {
    ASSERT_OK(apply({effect}));
    EXPECT_EQ(store.get(family, key), value) << effect;
  }

  const Effect incomplete[] = {
      Effect::put_challenge({}),
      Effect::put_dream_coeffs({}),
      Effect::put_dream_job({.job_uuid = a}),
      Effect::put_context_manifest({.session_uuid = a}),
      Effect::put_fusion_weights({}),
      Effect::put_trigger_sub({}),
      Effect::append_session_message({.session_uuid = a}),
      Effect::put_enrichment({.episode_uuid = a}),
      Effect::put_unique_entity({.uuid = "x"}),
      Effect::put_tree_ordinal({.parent_uuid = a}),
      Effect::purge_challenges({.nonces = {nonce, "x"}}),
  };
  for (const Effect& effect : incomplete) {
    EXPECT_EQ(error_code(apply({effect})), Error::kRejected) << effect;
  }
  EXPECT_TRUE(store.get(Cf::kChallenges, shard + nonce));

  ASSERT_OK(apply({Effect::purge_challenges({.nonces = {nonce}}),
                   Effect::delete_trigger_sub({.sub_uuid = b}),
                   Effect::delete_trigger_sub({.sub_uuid = b})}));
  EXPECT_FALSE(store.get(Cf::kChallenges, shard + nonce));
  EXPECT_FALSE(store.get(Cf::kTrigSubs, shard + b));
}

TEST_F(RowEffects, ACheckpointNeverFallsBehindTheStateItsWriterExpected) {
  const auto put = [&](EnrichState state, std::optional<EnrichState> expected = {}) {
    return error_text(apply({Effect::put_enrichment(
        {.episode_uuid = kAda.to_bytes(),
         .checkpoint = pb::EnrichCheckpoint{.state = state, .group_id = "g"},
         .expect_state = expected})}));
  };
  const auto stored = [&] {
    return must(wire::decode<pb::EnrichCheckpoint>(
                    store.get(Cf::kEnrichment, keys::enrichment_key(kShard, kAda)).value()))
        .state;
  };
  const EnrichState early{2}, later{4};
  EXPECT_EQ(put(early, EnrichState{1}), kNoError);
  EXPECT_FALSE(store.get(Cf::kEnrichment, keys::enrichment_key(kShard, kAda)));
  EXPECT_EQ(waiting(), 0);

  EXPECT_EQ(put(early), kNoError);
  EXPECT_EQ(waiting(), 1);
  EXPECT_EQ(put(later, early), kNoError);
  EXPECT_EQ(put(early, early), kNoError);
  EXPECT_EQ(stored(), later);

  EXPECT_EQ(put(EnrichState::kEnriched, later), kNoError);
  EXPECT_EQ(waiting(), 0);
  EXPECT_EQ(put(early), kNoError);
  EXPECT_EQ(waiting(), 1);

  store.put(Cf::kEnrichment, keys::enrichment_key(kShard, kAda), kUndecodable);
  EXPECT_EQ(put(later, early), "malformed data: stored enrichment checkpoint does not decode");
  EXPECT_EQ(put(later), kNoError);
  EXPECT_EQ(stored(), later);
}

TEST_F(RowEffects, AnEpisodeThatComesToAnotherSessionNoLongerWaitsInTheFirst) {
  for (const Uuid16& session : {kAda, kBob}) {
    const pb::EnrichCheckpoint checkpoint{.session_uuid = session.to_bytes(), .group_id = "g"};
    ASSERT_OK(apply({Effect::put_enrichment(
        {.episode_uuid = filled_uuid(0xe1).to_bytes(), .checkpoint = checkpoint})}));
    EXPECT_EQ(waiting(), 1);
  }
}

TEST_F(RowEffects, DreamsChangeOneAttributeOfARecord) {
  const Uuid16 fact = filled_uuid(0xe1);
  ASSERT_OK(apply({put_entity(kAda, "Ada"), put_entity(kBob, "Bob"),
                   Effect::put_edge(edge(fact, kAda, kBob))}));
  const storage::ShardRows rows = live_rows(*store);

  const auto degrade = [&](bool is_edge, uint32_t tier, bool restore) {
    const Uuid16& element = is_edge ? fact : kAda;
    return apply({Effect::degrade_element({.element_uuid = element.to_bytes(),
                                           .is_edge = is_edge,
                                           .tier = tier,
                                           .restore = restore})});
  };
  rivize::Txn txn = store->begin();
  ASSERT_OK(degrade(false, 3, false));
  ASSERT_OK(degrade(true, 1, false));
  txn = store->begin();
  EXPECT_EQ(*must(get_node({txn, *store, kShard}, kAda))
                 ->attributes.at("degradation_tier")
                 .kind.int_value(),
            3);
  ASSERT_OK(degrade(false, 0, true));
  ASSERT_OK(degrade(true, 0, true));
  EXPECT_EQ(live_rows(*store), rows);
  EXPECT_EQ(error_text(apply({Effect::degrade_element({.element_uuid = fact.to_bytes()})})),
            "invalid effects batch: degrade_element node not found");

  const auto weigh = [&](const Uuid16& uuid, float weight) {
    return apply({Effect::put_hebbian_weight(
        {.edge_uuid = uuid.to_bytes(), .weight_bits = std::bit_cast<uint32_t>(weight)})});
  };
  ASSERT_OK(weigh(kAda, 0.5));
  EXPECT_EQ(live_rows(*store), rows);
  ASSERT_OK(weigh(fact, 0.5));
  txn = store->begin();
  const pb::EdgeRecord stored = must(get_edge({txn, *store, kShard}, fact)).value();
  EXPECT_EQ(hebbian_weight_of(stored.attributes), 0.5);
  EXPECT_EQ(hebbian_weight_of({}), 0);
}

}  // namespace
}  // namespace kelbrant::graph
