#include "graph/apply/authorize.h"

#include "graph/apply/batch.h"
#include "graph/apply/testing/apply_fixture.h"

namespace kelbrant::graph {
namespace {

using pb::Effect;

constexpr std::string_view kPackGroup =
    "pack:bafkr4iaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa";
const Bytes kPackTag = AclTag{AclTag::Kind::kPackScope, 5}.to_bytes();

const Uuid16 kOwnEdge = filled_uuid(0xe1);
const Uuid16 kPackNode = filled_uuid(0x91);
const Uuid16 kPackOther = filled_uuid(0x92);
const Uuid16 kPackEdge = filled_uuid(0x93);

// A shard with elements of an installed pack, beside two nodes and an edge of an ordinary group.
class Authorize : public ApplyTest {
 protected:
  void SetUp() override {
    ASSERT_OK(apply({put_entity(kAda, "Ada"), put_entity(kBob, "Bob"),
                     Effect::put_edge(edge(kOwnEdge, kAda, kBob))}));
    pb::EdgeRecord pack_edge = edge(kPackEdge, kPackNode, kPackOther, "knows", kPackGroup);
    pack_edge.acl_tag = kPackTag;
    ASSERT_OK(log.apply({.request_id = Bytes(16, 'i'),
                         .effects = {pack_entity(kPackNode), pack_entity(kPackOther),
                                     Effect::put_edge(std::move(pack_edge))},
                         .write_origin = pb::WriteOrigin::kPackInstall}));
  }

  static Effect pack_entity(const Uuid16& uuid) {
    Effect effect = put_entity(uuid, "Eve", kPackGroup);
    effect.op.put_node()->acl_tag = kPackTag;
    return effect;
  }

  static Effect mirror(uint32_t target_shard, Effect effect) {
    return Effect::mirror({.target_shard = target_shard, .effect = std::move(effect)});
  }

  std::string preflight(Effect effect) const {
    return error_text(preflight({.shard_id = kShard, .effects = {std::move(effect)}}));
  }

  Result<> preflight(const pb::EffectsBatch& batch, uint32_t shard = kShard,
                     pb::WriteOrigin origin = pb::WriteOrigin::kNormal) const {
    StateMachine machine;
    return machine.preflight(*store, shard, batch, origin);
  }
};

TEST_F(Authorize, OrdinaryBatchesLeaveTheRecordsOfPacksAlone) {
  const Bytes ada = kAda.to_bytes(), pack_node = kPackNode.to_bytes(),
              pack_edge = kPackEdge.to_bytes();
  const Uuid16 unused = filled_uuid(0x77);
  const Effect to_pack = Effect::put_edge(edge(unused, kAda, kPackNode));
  const Effect refused[] = {
      pack_entity(unused),
      put_entity(kPackNode, "taken over"),
      put_entity(kPackEdge, "under an edge's uuid"),
      Effect::delete_node({.uuid = pack_node}),
      to_pack,
      mirror(kShard, to_pack),
      Effect::put_edge(edge(kPackEdge, kAda, kBob)),
      Effect::delete_edge({.edge_uuid = pack_edge}),
      Effect::set_vector({.uuid = pack_edge, .values = {1}}),
      Effect::delete_vector({.uuid = pack_node}),
      Effect::degrade_element({.element_uuid = pack_edge, .is_edge = true}),
      Effect::put_hebbian_weight({.edge_uuid = pack_edge}),
      Effect::merge_entities({.group_id = "g", .winner_uuid = ada, .loser_uuids = {pack_node}}),
      Effect::put_pack_artifact_chunk({}),
      mirror(9, pack_entity(unused)),
      mirror(9, mirror(8, Effect::delete_edge({.edge_uuid = pack_edge}))),
  };
  for (const Effect& effect : refused) {
    EXPECT_EQ(preflight(effect), "normal writes cannot mutate Pack-tagged graph records") << effect;
    EXPECT_EQ(error_code(apply({effect})), Error::kRejected) << effect;
  }

  const Effect accepted[] = {
      // Only the end on this shard is checked.
      mirror(9, to_pack),
      Effect::delete_node({.uuid = ada, .detach = true}),
      Effect::delete_edge({.edge_uuid = kOwnEdge.to_bytes()}),
      Effect::merge_entities(
          {.group_id = "g", .winner_uuid = ada, .loser_uuids = {kBob.to_bytes()}}),
  };
  for (const Effect& effect : accepted) EXPECT_EQ(preflight(effect), kNoError) << effect;
}

TEST_F(Authorize, TheFormOfAnEffectIsCheckedFirst) {
  const auto node = [](auto change) {
    Effect effect = put_entity(kAda, "Ada");
    change(*effect.op.put_node());
    return effect;
  };
  const auto fact = [](auto change) {
    Effect effect = Effect::put_edge(edge(kOwnEdge, kAda, kBob));
    change(*effect.op.put_edge());
    return effect;
  };
  const std::pair<Effect, std::string_view> cases[] = {
      {node([](auto& it) { it.uuid = "x"; }), "uuid is not 16 bytes"},
      {node([](auto& it) { it.acl_tag.pop_back(); }), "ACL tag is not 9 bytes"},
      {node([](auto& it) { it.acl_tag[0] = 3; }), "ACL tag discriminant"},
      {node([](auto& it) { it.labels = {65'536}; }), "label/etype id exceeds u16"},
      {node([](auto& it) { it.name = std::string(1 << 20, 'x'); }),
       "node exceeds maximum encoded size"},
      {fact([](auto& it) { it.dst = "x"; }), "uuid is not 16 bytes"},
      {fact([](auto& it) { it.etype = 65'536; }), "label/etype id exceeds u16"},
      {fact([](auto& it) { it.episodes = {"x"}; }), "uuid is not 16 bytes"},
      {fact([](auto& it) { it.fact = std::string(1 << 20, 'x'); }),
       "edge exceeds maximum encoded size"},
  };
  for (const auto& [effect, text] : cases) {
    EXPECT_EQ(preflight(effect), "invalid effects batch: " + std::string(text));
    EXPECT_EQ(preflight(mirror(9, effect)), "invalid effects batch: " + std::string(text));
  }
  EXPECT_EQ(preflight(node([](auto& it) { it.labels = {65'535}; })), kNoError);
  EXPECT_EQ(preflight(Effect()), "effect has no op set");
  EXPECT_EQ(preflight(mirror(9, {})), "effect has no op set");
}

TEST_F(Authorize, EightMirrorsMayLieAroundAnEffect) {
  Effect nested = put_entity(filled_uuid(0x55), "deep");
  for (int i = 0; i < 8; ++i) nested = mirror(kShard, std::move(nested));
  EXPECT_OK(apply({nested}));
  EXPECT_TRUE(store.get(Cf::kGNode, keys::node_key(kShard, filled_uuid(0x55))));
  nested = mirror(kShard, std::move(nested));
  EXPECT_EQ(preflight(nested), "invalid effects batch: Mirror nesting exceeds limit");
  nested.op.mirror()->target_shard = 9;
  EXPECT_EQ(preflight(nested), "invalid effects batch: Mirror nesting exceeds limit");
  EXPECT_EQ(error_code(apply({nested})), Error::kRejected);
}

TEST_F(Authorize, EachBoundaryTakesBatchesOfItsOwnOrigin) {
  using enum pb::WriteOrigin;
  const auto batch = [](pb::WriteOrigin origin) {
    return pb::EffectsBatch{.shard_id = kShard, .write_origin = origin};
  };
  EXPECT_OK(preflight(batch(kNormal)));
  EXPECT_EQ(error_text(preflight(batch(kPackInstall))),
            "normal proposal boundary rejects privileged write origin: 1");
  EXPECT_EQ(error_text(preflight(batch(pb::WriteOrigin{3}))), "unknown write origin: 3");
  EXPECT_EQ(error_text(preflight(batch(kNormal), kShard, kPackInstall)),
            "invalid effects batch: privileged Pack boundary requires privileged origin");
  EXPECT_EQ(error_text(preflight(batch(kNormal), 9)),
            "batch shard_id 7 does not match target shard 9");
}

}  // namespace
}  // namespace kelbrant::graph
