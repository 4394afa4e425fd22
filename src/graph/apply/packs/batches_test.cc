#include "graph/apply/packs/batches.h"

#include "base/hash/cid.h"
#include "graph/apply/packs/artifact.h"
#include "graph/apply/packs/fork_markers.h"
#include "graph/apply/packs/records.h"
#include "graph/apply/testing/apply_fixture.h"
#include "graph/learning/coherence.h"

namespace kelbrant::graph {
namespace {

using pb::Effect;
using pb::EffectsBatch;

const Cid kCid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'c')};
const std::string kGroup = "pack:" + kCid.to_text();
constexpr uint64_t kScope = 5;

class PackBatches : public ApplyTest {
 protected:
  static Effect put(const Uuid16& uuid, std::string_view name) {
    Effect effect = put_entity(uuid, name, kGroup);
    effect.op.put_node()->acl_tag = AclTag{AclTag::Kind::kPackScope, kScope}.to_bytes();
    return effect;
  }
  static Effect put_fact(const Uuid16& uuid, const Uuid16& src, const Uuid16& dst) {
    pb::EdgeRecord record = edge(uuid, src, dst, "knows", kGroup);
    record.acl_tag = AclTag{AclTag::Kind::kPackScope, kScope}.to_bytes();
    return Effect::put_edge(std::move(record));
  }

  // Each with a request id of its own.
  EffectsBatch install(std::vector<Effect> effects) {
    Bytes request_id(15, 'r');
    request_id += static_cast<char>(++requests_);
    return {.shard_id = kShard,
            .request_id = std::move(request_id),
            .effects = std::move(effects),
            .write_origin = pb::WriteOrigin::kPackInstall};
  }
  static EffectsBatch cleanup(const std::vector<Key>& rows, Cf family = Cf::kPackIndex) {
    pb::WipeRows effect{.family = std::to_underlying(family)};
    for (const Key& key : rows) effect.keys.emplace_back(key.view().substr(keys::kShardSize));
    return {.shard_id = kShard,
            .effects = {Effect::wipe_rows(std::move(effect))},
            .write_origin = pb::WriteOrigin::kPackCleanup};
  }

  EffectsBatch end_of_cleanup() {
    EffectsBatch batch = install({Effect::wipe_data(
        {.category = pb::WipeCategory::kGraph, .group_id = kGroup, .pack_scope_id = kScope})});
    batch.write_origin = pb::WriteOrigin::kPackCleanup;
    return batch;
  }

  // The text of a refusal, which must be the same before the proposal and after.
  std::string attempt(const EffectsBatch& batch) {
    const std::string early =
        error_text(log.machine().preflight(*store, kShard, batch, batch.write_origin));
    EXPECT_EQ(error_text(log.apply(batch)), early);
    constexpr std::string_view kPrefix = "invalid effects batch: ";
    return early.starts_with(kPrefix) ? early.substr(kPrefix.size()) : early;
  }

  // The chunks of a file, the last of them shorter.
  static std::vector<Effect> chunks_of(ByteView file, size_t chunk_size) {
    std::vector<Effect> chunks;
    const size_t count = (file.size() + chunk_size - 1) / chunk_size;
    for (uint32_t ordinal = 0; ordinal < count; ++ordinal) {
      const ByteView bytes = file.substr(ordinal * chunk_size, chunk_size);
      chunks.push_back(
          Effect::put_pack_artifact_chunk({.pack_scope_id = kScope,
                                           .pack_cid = kCid.to_bytes(),
                                           .ordinal = ordinal,
                                           .total_chunks = static_cast<uint32_t>(count),
                                           .total_bytes = file.size(),
                                           .artifact_digest = Bytes(as_view(blake3(file))),
                                           .chunk_digest = Bytes(as_view(blake3(bytes))),
                                           .bytes = Bytes(bytes)}));
    }
    return chunks;
  }

  std::string copy(std::string_view expected_cid, uint64_t max_bytes, Bytes& file) const {
    return error_text(copy_pack_artifact(*store, kShard, kScope, expected_cid, max_bytes,
                                         [&](ByteView bytes) -> IoResult<> {
                                           file += bytes;
                                           return {};
                                         }));
  }

 private:
  int requests_ = 0;
};

TEST_F(PackBatches, OneOfAnotherShapeIsRefused) {
  const Uuid16 edge_uuid = filled_uuid(0xe1);
  const auto with = [](EffectsBatch batch, auto change) {
    change(batch);
    return batch;
  };
  const auto end_with = [&](auto change) {
    return with(end_of_cleanup(), [&](auto& it) { change(*it.effects[0].op.wipe_data()); });
  };
  Effect ordinary = put_entity(kBob, "Bob", kGroup);
  Effect stray = put(kBob, "Bob");
  stray.op.put_node()->acl_tag.back() = 6;
  Effect misnamed = put(kBob, "Bob");
  misnamed.op.put_node()->group_id = "pack:x";
  Effect shouted = put(kBob, "Bob");
  shouted.op.put_node()->group_id[5] = 'B';
  const std::pair<EffectsBatch, std::string_view> cases[] = {
      {with(install({put(kAda, "Ada")}), [](auto& it) { it.request_id.pop_back(); }),
       "privileged Pack request_id must be 16 bytes"},
      {install({}), "privileged Pack batch must contain an effect"},
      {install({put(kAda, "Ada"), put(kAda, "Ada")}), "Pack install contains duplicate node UUID"},
      {install({put(kAda, "Ada"), put_fact(kAda, kAda, kAda)}),
       "Pack install UUID aliases node and edge"},
      {install({Effect::delete_node({})}), "Pack install accepts only PutNode/PutEdge"},
      {install({ordinary}), "Pack install requires Pack ACL"},
      {install({put_entity(kAda, "Ada")}), "Pack group must use nonempty pack:<CID>"},
      {install({misnamed}), "Pack group contains invalid CID"},
      {install({shouted}), "Pack group CID is not canonical"},
      {install({put(kAda, "Ada"), stray}), "Pack install batch mixes Pack groups or scopes"},
      {with(install({put(kAda, "Ada")}), [](auto& it) { it.interned = {{"Robot", 900}}; }),
       "Pack install carries unused or duplicate label assignment"},
      {install({put_fact(edge_uuid, kAda, kBob)}),
       "edge endpoint not found in shard: Pack edge endpoint"},

      {cleanup({keys::node_key(kShard, kAda)}, Cf::kGNode),
       "Pack cleanup wipes rows of Pack inventories only"},
      {cleanup({keys::pack_fork_marker_key(kShard, kAda)}),
       "Pack cleanup cannot wipe fork markers"},
      {with(end_of_cleanup(), [](auto& it) { it.request_id.clear(); }),
       "privileged Pack request_id must be 16 bytes"},
      {with(end_of_cleanup(), [](auto& it) { it.effects.push_back(it.effects[0]); }),
       "Pack cleanup requires exactly one graph wipe"},
      {with(end_of_cleanup(), [&](auto& it) { it.effects[0] = ordinary; }),
       "Pack cleanup requires WipeData(Graph)"},
      {end_with([](auto& it) { it.category = pb::WipeCategory::kVectors; }),
       "Pack cleanup requires graph wipe category"},
      {end_with([](auto& it) { it.pack_scope_id = 0; }),
       "Pack cleanup requires an exact Pack scope"},
      {end_with([](auto& it) { it.group_id = "pack:x"; }), "Pack group contains invalid CID"},
  };
  for (const auto& [batch, text] : cases) EXPECT_EQ(attempt(batch), text);
  EXPECT_TRUE(must(pack_scope_inventory_is_empty(*store, kShard, kScope)));
}

TEST_F(PackBatches, InstallingAgainChangesNothingThatIsThere) {
  const std::vector<Effect> records = {put(kAda, "Ada"), put(kBob, "Bob"),
                                       put_fact(filled_uuid(0xe1), kAda, kBob)};
  ASSERT_OK(log.apply(install(records)));
  const auto rows_beside_requests = [&] {
    storage::ShardRows rows = live_rows(*store);
    std::erase_if(rows, [](const auto& row) { return row.first.first == Cf::kSDedup; });
    return rows;
  };
  const storage::ShardRows rows = rows_beside_requests();
  EXPECT_EQ(attempt(install(records)), kNoError);
  EXPECT_EQ(attempt(install({put(kAda, "Eve")})),
            "Pack install cannot overwrite a nonidentical node");
  EXPECT_EQ(rows_beside_requests(), rows);
}

TEST_F(PackBatches, ARemovalEndsWithNothingLeft) {
  ASSERT_OK(log.apply(
      install({put(kAda, "Ada"), put(kBob, "Bob"), put_fact(filled_uuid(0xe1), kAda, kBob)})));
  ASSERT_OK(log.apply(install(chunks_of("a file", 10))));
  const auto is_gone = [&] {
    rivize::Txn txn = store->begin();
    return must(get_coherence_counters({txn, *store, kShard}, kGroup)) == pb::CoherenceCounters() &&
           must(read_pack_scope_counts(*store, kShard, kScope)) == PackScopeCounts() &&
           must(pack_scope_inventory_is_empty(*store, kShard, kScope));
  };

  // What is listed but not there, or not counted, is damage, and nothing is removed.
  const Key missing =
      keys::pack_record_key(kShard, kScope, storage::ElementKind::kNode, filled_uuid(9));
  store.put(Cf::kPackIndex, missing, {});
  EXPECT_EQ(attempt(cleanup({missing})), "malformed data: Pack inventory node missing");
  EXPECT_EQ(attempt(end_of_cleanup()), "malformed data: Pack inventory/count mismatch");
  store.remove(Cf::kPackIndex, missing);
  EffectsBatch foreign = end_of_cleanup();
  foreign.effects[0].op.wipe_data()->group_id =
      "pack:" + Cid{Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, 'd')}.to_text();
  EXPECT_EQ(attempt(foreign), "Pack edge is outside exact cleanup scope");
  EXPECT_FALSE(is_gone());

  // The receipt answers for ever, also when the reply to the request has expired.
  const EffectsBatch end = end_of_cleanup();
  const ApplyReply reply = must(log.apply(end));
  EXPECT_TRUE(is_gone());
  store.remove(Cf::kSDedup, keys::dedup_key(kShard, end.request_id));
  EXPECT_EQ(must(log.apply(end)), reply);
  EXPECT_NE(must(log.apply(end_of_cleanup())), reply);
}

TEST_F(PackBatches, AFileComesBackByteForByte) {
  const Bytes file = "the canonical bytes of a pack";
  const std::vector<Effect> chunks = chunks_of(file, 10);
  ASSERT_EQ(chunks.size(), 3);
  Bytes copied;
  EXPECT_EQ(copy(kCid.to_bytes(), 100, copied), "malformed data: Pack artifact is missing");
  EXPECT_EQ(attempt(install({chunks[1]})), "first Pack artifact batch must include ordinal zero");
  EXPECT_EQ(attempt(install({chunks[0], chunks[2]})), kNoError);
  EXPECT_EQ(copy(kCid.to_bytes(), 100, copied),
            "malformed data: Pack artifact chunks are not consecutive");
  EXPECT_EQ(attempt(install({chunks[1], chunks[2]})), kNoError);

  copied.clear();
  EXPECT_EQ(copy(kCid.to_bytes(), file.size(), copied), kNoError);
  EXPECT_EQ(copied, file);
  copied.clear();
  EXPECT_EQ(copy(kCid.to_bytes(), file.size() - 1, copied),
            "graph authorization scan exceeds Pack artifact bytes limit");
  EXPECT_EQ(copy("another", 100, copied), "malformed data: Pack artifact CID mismatch");
  EXPECT_EQ(copied, "");

  EXPECT_EQ(attempt(install(chunks_of("another file of the same pack", 10))),
            "Pack artifact conflicts with committed identity");
  Effect spoilt = chunks[1];
  spoilt.op.put_pack_artifact_chunk()->bytes[0] ^= 1;
  EXPECT_EQ(attempt(install({spoilt})), "Pack artifact chunk digest mismatch");
  EXPECT_EQ(attempt(install({chunks[0], put(kAda, "Ada")})),
            "Pack artifact batch cannot mix graph effects");

  EXPECT_FALSE(must(pack_scope_inventory_is_empty(*store, kShard, kScope)));
  EXPECT_EQ(attempt(cleanup({keys::pack_artifact_chunk_key(kShard, kScope, 0),
                             keys::pack_artifact_chunk_key(kShard, kScope, 1),
                             keys::pack_artifact_chunk_key(kShard, kScope, 2)})),
            kNoError);
  EXPECT_TRUE(must(pack_scope_inventory_is_empty(*store, kShard, kScope)));
}

TEST_F(PackBatches, AForkIsMarkedOnce) {
  const Uuid16 id = filled_uuid(1);
  pb::PutPackForkMarker marker{.marker_id = id.to_bytes(),
                               .group_id = "g",
                               .pack_cid = kCid.to_bytes(),
                               .operation_id = "op",
                               .forked_at_us = 1};
  EXPECT_EQ(must(read_pack_fork_marker(*store, kShard, id)), std::nullopt);
  EXPECT_OK(apply({Effect::put_pack_fork_marker(marker), Effect::put_pack_fork_marker(marker)}));
  EXPECT_EQ(must(read_pack_fork_marker(*store, kShard, id)), marker);
  ++marker.forked_at_us;
  EXPECT_EQ(error_text(apply({Effect::put_pack_fork_marker(marker)})),
            "invalid effects batch: Pack fork marker conflicts with committed operation");
}

}  // namespace
}  // namespace kelbrant::graph
