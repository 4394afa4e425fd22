#include "graph/apply/elements.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/random.h"
#include "graph/apply/batch.h"
#include "graph/apply/packs/records.h"
#include "graph/apply/testing/open_batch.h"
#include "graph/apply/vectors.h"
#include "graph/builtins/names.h"
#include "graph/learning/coherence.h"
#include "graph/queues/outbox.h"
#include "graph/records.h"
#include "graph/testing/shard_fixture.h"
#include "storage/pvalue.h"
#include "storage/scan.h"

namespace kelbrant::graph {
namespace {

using storage::Value;
using testing::ElementsAre;
using testing::IsEmpty;

const Uuid16 kAda = filled_uuid(0xa1);
const Uuid16 kBob = filled_uuid(0xb1);
const Uuid16 kEve = filled_uuid(0xe1);

pb::NodeRecord entity(const Uuid16& uuid, std::string name = "somebody") {
  return {.uuid = uuid.to_bytes(),
          .labels = {labels::kEntity},
          .name = std::move(name),
          .group_id = "g",
          .acl_tag = AclTag::group_for("g").to_bytes(),
          .created_at_us = 5};
}

pb::EdgeRecord fact(const Uuid16& uuid, const Uuid16& src, const Uuid16& dst) {
  return {.edge_uuid = uuid.to_bytes(),
          .etype = etypes::kRelatesTo,
          .src = src.to_bytes(),
          .dst = dst.to_bytes(),
          .name = "knows",
          .fact = "they know each other",
          .group_id = "g",
          .acl_tag = AclTag::group_for("g").to_bytes(),
          .t_created_us = 5};
}

class Elements : public ShardTest {
 protected:
  // In a batch of its own, committed if all went well.
  template <typename Body>
  Result<> in_batch(const Store& target, Body body) {
    OpenBatch batch(target, kShard, ++index);
    TRY(body(batch.ctx));
    return batch.txn.commit();
  }
  Result<> put(const pb::NodeRecord& node) {
    return in_batch(*store, [&](ApplyContext& ctx) { return graph::put_node(ctx, node); });
  }
  Result<> put(const pb::EdgeRecord& edge, EdgeSide side = EdgeSide::kOwn) {
    return in_batch(*store, [&](ApplyContext& ctx) { return graph::put_edge(ctx, edge, side); });
  }

  bool exists(Cf family, const Key& key) const { return store.get(family, key).has_value(); }

  uint64_t index = 0;
};

// What is stored depends on the last version of each record alone, not on the way there. Docids and
// the counters of a group are the exceptions.
TEST_F(Elements, ManyVersionsLeaveTheRowsOfTheLast) {
  Random random(test_seed());
  constexpr uint64_t kNodes = 6;
  constexpr uint64_t kEdges = 8;
  const auto pick = [&](auto... choices) {
    const std::common_type_t<decltype(choices)...> all[] = {choices...};
    return all[random.below(std::size(all))];
  };
  const auto random_node = [&](uint64_t i) {
    pb::NodeRecord node = entity(numbered_uuid(i), pick("Ada Lovelace", "Ada Byron", "the", ""));
    node.labels =
        pick(std::vector<uint32_t>{1}, std::vector<uint32_t>{1, 7, 7}, std::vector<uint32_t>{7, 2},
             std::vector<uint32_t>{3}, std::vector<uint32_t>{});
    node.summary = pick("", "an early programmer of early engines");
    return node;
  };
  const auto random_edge = [&](uint64_t i) {
    pb::EdgeRecord edge = fact(numbered_uuid(100 + i), numbered_uuid(random.below(kNodes)),
                               numbered_uuid(random.below(kNodes)));
    edge.etype = pick(1u, 2u, 9u);
    edge.fact = pick("", "a fact", "another fact of facts");
    if (random.below(3) == 0) edge.dst_shard = pick(kShard + 0, 5u);
    for (auto n = random.below(3); n > 0; --n) {
      edge.episodes.push_back(numbered_uuid(random.below(3)).to_bytes());
    }
    return edge;
  };

  std::map<uint64_t, pb::NodeRecord> nodes;
  std::map<uint64_t, std::pair<pb::EdgeRecord, EdgeSide>> edges;
  for (uint64_t i = 0; i < kNodes; ++i) ASSERT_OK(put(nodes[i] = random_node(i)));
  for (int step = 0; step < 300; ++step) {
    if (random.below(3) == 0) {
      const uint64_t i = random.below(kNodes);
      ASSERT_OK(put(nodes[i] = random_node(i)));
    } else {
      const uint64_t i = random.below(kEdges);
      edges[i] = {random_edge(i), pick(EdgeSide::kOwn, EdgeSide::kLandedMirror)};
      ASSERT_OK(put(edges[i].first, edges[i].second));
    }
  }

  const storage::TestStore fresh;
  ASSERT_OK(in_batch(*fresh, [&](ApplyContext& ctx) -> Result<> {
    for (const auto& [i, node] : nodes) TRY(graph::put_node(ctx, node));
    for (const auto& [i, edge] : edges) TRY(graph::put_edge(ctx, edge.first, edge.second));
    return {};
  }));
  const auto rows_of = [](const Store& of) {
    storage::ShardRows rows = storage::shard_rows(of, kShard);
    std::erase_if(rows, [](const auto& row) {
      static const std::set<Cf> kHistorical = {Cf::kDDocid, Cf::kSMeta, Cf::kCoherence,
                                               Cf::kSOutbox};
      return kHistorical.contains(row.first.first);
    });
    return rows;
  };
  EXPECT_EQ(rows_of(*store), rows_of(*fresh));
}

// Compares the handler's rows with those that the fixture of the reading tests writes.
TEST_F(Elements, AnEdgeHasTheRowsThatReadersExpect) {
  const auto edge_rows = [&](const Store& of) {
    storage::ShardRows rows = storage::shard_rows(of, kShard);
    std::erase_if(rows, [](const auto& row) {
      static const std::set<Cf> kOfEdges = {Cf::kGEdge, Cf::kGOut, Cf::kGIn, Cf::kGEdgeIncidence};
      return !kOfEdges.contains(row.first.first);
    });
    return rows;
  };
  ASSERT_OK(put(entity(kAda)));
  ASSERT_OK(put(entity(kBob)));
  const storage::TestStore expected;
  const struct {
    pb::EdgeRecord edge;
    EdgeSide side;
    storage::RoleSet roles;
  } cases[] = {
      {fact(numbered_uuid(1), kAda, kBob), EdgeSide::kOwn, storage::RoleSet::kBoth},
      {fact(numbered_uuid(2), kAda, kAda), EdgeSide::kOwn, storage::RoleSet::kBoth},
      {fact(numbered_uuid(3), kEve, kBob), EdgeSide::kLandedMirror, storage::RoleSet::kTarget},
      {[] {
         pb::EdgeRecord remote = fact(numbered_uuid(4), kAda, kEve);
         remote.dst_shard = 5;
         return remote;
       }(),
       EdgeSide::kOwn, storage::RoleSet::kSource},
      {[] {
         pb::EdgeRecord remote = fact(numbered_uuid(5), kAda, kBob);
         remote.dst_shard = 5;  // where another record of Bob is
         return remote;
       }(),
       EdgeSide::kOwn, storage::RoleSet::kBoth},
  };
  for (const auto& [edge, side, roles] : cases) {
    ASSERT_OK(put(edge, side));
    rivize::Txn txn = expected->begin();
    ASSERT_OK(put_edge_rows({txn, *expected, kShard}, edge, roles));
    ASSERT_OK(txn.commit());
    EXPECT_EQ(edge_rows(*store), edge_rows(*expected));
  }
}

TEST_F(Elements, AnEdgeWithoutItsLocalEndpointsIsSkipped) {
  ASSERT_OK(put(entity(kAda)));
  const storage::ShardRows before = storage::shard_rows(*store, kShard);
  ASSERT_OK(put(fact(kEve, kAda, kBob)));
  ASSERT_OK(put(fact(kEve, kBob, kAda)));
  ASSERT_OK(put(fact(kEve, kAda, kBob), EdgeSide::kLandedMirror));
  EXPECT_EQ(storage::shard_rows(*store, kShard), before);

  // A node put earlier in the same batch is there.
  ASSERT_OK(in_batch(*store, [&](ApplyContext& ctx) -> Result<> {
    TRY(graph::put_node(ctx, entity(kBob)));
    return graph::put_edge(ctx, fact(kEve, kAda, kBob), EdgeSide::kOwn);
  }));
  EXPECT_TRUE(exists(Cf::kGEdge, keys::edge_key(kShard, kEve)));
}

TEST_F(Elements, TheShardOfTheTargetIsToldOfEveryVersion) {
  ASSERT_OK(put(entity(kAda)));
  ASSERT_OK(put(entity(kBob)));
  pb::EdgeRecord edge = fact(kEve, kAda, kBob);
  edge.routing_epoch = 3;
  for (const std::optional<uint32_t> target : {5, 5, 6, static_cast<int>(kShard), 6}) {
    edge.dst_shard = target;
    ASSERT_OK(put(edge));
  }
  ASSERT_OK(in_batch(
      *store, [&](ApplyContext& ctx) { return delete_edge(ctx, {.edge_uuid = kEve.to_bytes()}); }));
  std::vector<std::string> sent;
  for (const OutboxRow& row : must(scan_outbox(*store, kShard, 0))) {
    const pb::EdgeRecord* copy = row.mirror.effect->op.put_edge();
    if (copy) {
      EXPECT_EQ(copy->dst_shard, std::nullopt);
      EXPECT_EQ(row.mirror.etype_name, "RELATES_TO");
    } else {
      EXPECT_EQ(row.mirror.effect->op.delete_edge()->edge_uuid, kEve.to_bytes());
    }
    sent.push_back((copy ? "put " : "delete ") + std::to_string(row.mirror.target_shard));
  }
  EXPECT_THAT(sent,
              ElementsAre("put 5", "put 5", "delete 5", "put 6", "delete 6", "put 6", "delete 6"));
  EXPECT_EQ(store.get(Cf::kSOutbox, keys::outbox_key(kShard, 2)),
            hex_bytes("08 05 12 14 22 12 0A 10") + kEve.to_bytes());
}

TEST_F(Elements, WhatABatchBringsInABadFormIsRefused) {
  ASSERT_OK(put(entity(kAda)));
  const auto node_error = [&](auto change) {
    pb::NodeRecord node = entity(kBob);
    change(node);
    return error_text(put(node));
  };
  const auto edge_error = [&](auto change) {
    pb::EdgeRecord edge = fact(kEve, kAda, kAda);
    change(edge);
    return error_text(put(edge));
  };
  const auto padded = [](auto record, std::string decltype(record)::* text, size_t size) {
    (record.*text) = std::string(size / 2, 'x');
    (record.*text).append(size - wire::encoded_size(record), 'x');
    return record;
  };
  const std::pair<std::string, std::string> cases[] = {
      {node_error([](auto& node) { node.uuid.pop_back(); }), "uuid is not 16 bytes"},
      {node_error([](auto& node) { node.labels = {1, 65'536}; }), "label/etype id exceeds u16"},
      {node_error([](auto& node) { node.acl_tag.pop_back(); }), "ACL tag is not 9 bytes"},
      {node_error([](auto& node) { node.acl_tag[0] = 3; }), "ACL tag discriminant"},
      {node_error(
           [&](auto& node) { node = padded(node, &pb::NodeRecord::summary, kMaxRecordSize + 1); }),
       "node exceeds maximum encoded size"},
      {edge_error([](auto& edge) { edge.dst.pop_back(); }), "uuid is not 16 bytes"},
      {edge_error([](auto& edge) { edge.episodes = {"e"}; }), "uuid is not 16 bytes"},
      {edge_error([](auto& edge) { edge.etype = 65'536; }), "label/etype id exceeds u16"},
      {edge_error(
           [&](auto& edge) { edge = padded(edge, &pb::EdgeRecord::fact, kMaxRecordSize + 1); }),
       "edge exceeds maximum encoded size"},
  };
  for (const auto& [error, text] : cases) EXPECT_EQ(error, "invalid effects batch: " + text);

  // One long word makes keys as long, and zero bytes make them longer still.
  EXPECT_OK(put(entity(kBob, std::string(1'000'000, '\0'))));
  EXPECT_OK(put(padded(entity(kBob), &pb::NodeRecord::name, kMaxRecordSize)));
  EXPECT_OK(put(entity(kBob)));
  EXPECT_OK(put(padded(fact(kEve, kAda, kAda), &pb::EdgeRecord::fact, kMaxRecordSize)));
}

TEST_F(Elements, CreatingThemCountsForTheCoherenceOfTheGroup) {
  const auto with = [](auto record, std::string_view attribute, Value value) {
    record.attributes.emplace(std::string(attribute), storage::to_pvalue(std::move(value)));
    return record;
  };
  const auto counters = [&] {
    rivize::Txn txn = store->begin();
    return must(get_coherence_counters({txn, *store, kShard}, "g"));
  };
  for (int round = 0; round < 2; ++round) {
    ASSERT_OK(put(with(entity(kAda), "confidence", Value(0.5))));
    ASSERT_OK(put(with(entity(kBob), "confidence", Value(1))));
    ASSERT_OK(put(with(entity(kEve), "confidence", Value("high"))));
  }
  pb::CoherenceCounters expected{
      .node_count = 3, .orphan_count = 3, .conf_mean = 0.75, .conf_m2 = 0.125, .conf_n = 2};
  EXPECT_EQ(counters(), expected);

  const auto etype = [](pb::EdgeRecord edge, uint32_t id) {
    edge.etype = id;
    return edge;
  };
  store->names().add({.etypes = {{"REFINES", 6}}});
  ASSERT_OK(put(etype(fact(numbered_uuid(1), kAda, kBob), 6)));
  expected.duplication_count = 1;
  EXPECT_EQ(counters(), expected);

  // Ada and Bob have an edge by now, so only Eve is an orphan still.
  ASSERT_OK(put(with(fact(numbered_uuid(2), kAda, kEve), "conflict_ref", Value(true))));
  expected.contradiction_count = 1;
  expected.orphan_count = 2;
  EXPECT_EQ(counters(), expected);
  ASSERT_OK(put(fact(numbered_uuid(3), kEve, kBob)));
  EXPECT_EQ(counters(), expected);

  // A loop connects its node once. A confidence that would make the mean infinite is skipped.
  ASSERT_OK(put(with(with(entity(numbered_uuid(9)), "disputed_facts", Value(1)), "confidence",
                     Value(1e300))));
  ASSERT_OK(put(fact(numbered_uuid(4), numbered_uuid(9), numbered_uuid(9))));
  expected.node_count = 4;
  expected.contradiction_count = 2;
  EXPECT_EQ(counters(), expected);
}

TEST_F(Elements, PackRecordsAreListedAndCountedByScope) {
  const auto tagged = [](auto record, uint64_t scope) {
    record.acl_tag = AclTag{AclTag::Kind::kPackScope, scope}.to_bytes();
    return record;
  };
  const auto counts = [&](uint64_t scope) {
    return must(in_txn(read_pack_scope_counts_in_txn, scope));
  };
  const auto is_listed = [&](uint64_t scope, storage::ElementKind kind, const Uuid16& element) {
    return exists(Cf::kPackIndex, keys::pack_record_key(kShard, scope, kind, element));
  };
  using enum storage::ElementKind;
  ASSERT_OK(put(tagged(entity(kAda), 7)));
  ASSERT_OK(put(tagged(entity(kAda, "again"), 7)));
  ASSERT_OK(put(tagged(fact(kEve, kAda, kAda), 7)));
  ASSERT_OK(put(entity(kBob)));
  EXPECT_EQ(counts(7), (PackScopeCounts{1, 1}));
  EXPECT_TRUE(is_listed(7, kNode, kAda));
  EXPECT_TRUE(is_listed(7, kEdge, kEve));

  ASSERT_OK(put(tagged(entity(kAda), 9)));
  EXPECT_FALSE(is_listed(7, kNode, kAda));
  EXPECT_TRUE(is_listed(9, kNode, kAda));
  EXPECT_EQ(counts(7), (PackScopeCounts{1, 1}));
  EXPECT_EQ(counts(9), (PackScopeCounts{0, 0}));

  const auto change = [&](int nodes, int edges) {
    return in_batch(*store, [&](ApplyContext& ctx) {
      return update_pack_scope_counts(ctx, {AclTag::Kind::kPackScope, 7}, nodes, edges);
    });
  };
  ASSERT_OK(change(-1, -1));
  EXPECT_FALSE(exists(Cf::kSMeta, keys::pack_scope_counts_key(kShard, 7)));
  EXPECT_EQ(error_text(change(-1, 0)), "malformed data: Pack node count underflow");
  store.put(Cf::kSMeta, keys::pack_scope_counts_key(kShard, 7), Bytes(15, '\0'));
  EXPECT_EQ(error_text(change(1, 0)), "malformed data: Pack scope count row is not 16 bytes");
}

TEST_F(Elements, StatisticsGoWithTheElementFromItsGroup) {
  const Key key = keys::stats_key(kShard, storage::group_digest("g"), kAda);
  pb::NodeRecord node = entity(kAda);
  ASSERT_OK(put(node));
  store.put(Cf::kStats, key, "used");
  node.name = "Ada";
  ASSERT_OK(put(node));
  EXPECT_TRUE(exists(Cf::kStats, key));
  node.group_id = "h";
  ASSERT_OK(put(node));
  EXPECT_FALSE(exists(Cf::kStats, key));
}

TEST_F(Elements, AVectorAndItsLogEntryAreWrittenTogether) {
  ASSERT_OK(in_batch(*store, [](ApplyContext& ctx) -> Result<> {
    TRY(set_vector(ctx, {.vkind = 0, .uuid = kAda.to_bytes(), .values = {1.0f, -2.5f}}));
    TRY(set_vector(ctx, {.vkind = 2, .uuid = kAda.to_bytes()}));
    TRY(delete_vector(ctx, {.vkind = 1, .uuid = kAda.to_bytes()}));
    return delete_all_vectors(ctx, kEve);
  }));
  EXPECT_EQ(store.get(Cf::kVVec, keys::vec_key(kShard, 0, kAda)),
            hex_bytes("00 00 80 3F 00 00 20 C0"));
  EXPECT_EQ(store.get(Cf::kVVec, keys::vec_key(kShard, 2, kAda)), "");
  ASSERT_OK(in_batch(*store, [](ApplyContext& ctx) { return delete_all_vectors(ctx, kAda); }));

  std::vector<std::pair<Bytes, Bytes>> log;
  rivize::Txn txn = store->begin();
  ASSERT_OK(
      storage::scan_prefix(txn, (*store)[Cf::kVLog], keys::vlog_prefix(kShard),
                           [&](ByteView key, ByteView value) { log.emplace_back(key, value); }));
  const Bytes ada = "\x12\x10" + kAda.to_bytes();
  EXPECT_THAT(log, ElementsAre(std::pair(keys::vlog_key(kShard, 1, 0).to_bytes(), ada),
                               std::pair(keys::vlog_key(kShard, 1, 1).to_bytes(), "\x08\x02" + ada),
                               std::pair(keys::vlog_key(kShard, 2, 0).to_bytes(), ada + "\x18\x01"),
                               std::pair(keys::vlog_key(kShard, 2, 1).to_bytes(),
                                         "\x08\x02" + ada + "\x18\x01")));
}

TEST_F(Elements, TheVectorLogOfALargeBatchReadsBackInOrder) {
  constexpr uint64_t kVectors = 70'000;
  pb::EffectsBatch batch{.shard_id = kShard};
  for (uint64_t i = 0; i < kVectors; ++i) {
    const Uuid16 element = numbered_uuid(i * 7919 % kVectors);
    batch.effects.push_back(pb::Effect::set_vector({.uuid = element.to_bytes()}));
  }
  ASSERT_OK(StateMachine().apply_committed(*store, kShard, AppliedMarker::of_entry(9, 1), batch));
  uint64_t read = 0;
  rivize::Txn txn = store->begin();
  ASSERT_OK(storage::scan_range(txn, (*store)[Cf::kVLog], keys::vlog_prefix(kShard),
                                keys::vlog_upto(kShard, 9), [&](ByteView, ByteView value) {
                                  const auto op = must(wire::decode<pb::VecOp>(value));
                                  ASSERT_EQ(op.uuid,
                                            numbered_uuid(read * 7919 % kVectors).to_bytes());
                                  ++read;
                                }));
  EXPECT_EQ(read, kVectors);
}

TEST_F(Elements, NamesOfMergedEntitiesPointAtTheWinner) {
  const auto row = [](std::string_view group, std::string_view name) {
    return keys::unique_entity_key(kShard, group, name);
  };
  store.put(Cf::kXRange, row("g", "ada"), kAda.view());
  store.put(Cf::kXRange, row("g", "bob"), kBob.view());
  store.put(Cf::kXRange, row("g", "odd"), "short");
  store.put(Cf::kXRange, row("other", "ada"), kAda.view());
  ASSERT_OK(in_batch(*store, [](ApplyContext& ctx) {
    return repoint_unique_entity_rows(ctx, "g", {kAda}, kEve);
  }));
  EXPECT_EQ(store.get(Cf::kXRange, row("g", "ada")), kEve.to_bytes());
  EXPECT_EQ(store.get(Cf::kXRange, row("g", "bob")), kBob.to_bytes());
  EXPECT_EQ(store.get(Cf::kXRange, row("g", "odd")), "short");
  EXPECT_EQ(store.get(Cf::kXRange, row("other", "ada")), kAda.to_bytes());
}

}  // namespace
}  // namespace kelbrant::graph
