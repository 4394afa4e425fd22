#include "graph/apply/edges/incidence.h"

#include <set>

#include "graph/apply/edges/history.h"
#include "graph/apply/elements.h"
#include "graph/apply/testing/open_batch.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::EdgeState;
using storage::Role;
using storage::RoleSet;

const Uuid16 kAda = filled_uuid(0xa1);
const Uuid16 kBob = filled_uuid(0xb1);
const Uuid16 kEdge = filled_uuid(0xee);
const EdgeEnds kEnds{kAda, 1, kBob};

// A row that disagrees with the edge's other rows, and the error that it causes.
struct Damage {
  Cf family;
  Key key;
  std::optional<Bytes> value;  // none if the row is gone
  std::string_view text;
};

class Incidence : public ShardTest {
 protected:
  void inflict(const Damage& damage) const {
    damage.value ? store.put(damage.family, damage.key, *damage.value)
                 : store.remove(damage.family, damage.key);
  }

  // The error of a new state machine, with an empty `IncidenceMemory`.
  template <typename Check>
  std::string error_of(Check check) const {
    OpenBatch batch(*store, kShard);
    return error_text(check(batch.ctx));
  }

  pb::EdgeRecord edge = [] {
    pb::EdgeRecord record = edge_record(kEdge, kEnds);
    record.acl_tag = AclTag::group_for("g").to_bytes();
    return record;
  }();
};

TEST_F(Incidence, AnyRowThatDisagreesWithTheEdgeIsNoticed) {
  put_edge(edge);
  const Cf incidence = Cf::kGEdgeIncidence;
  const keys::AdjacencyKeys adjacency = keys::out_in_keys(kShard, kEnds, kEdge);
  const Bytes tombstone =
      keys::edge_history_value({EdgeState::kTombstoned, RoleSet::kBoth, kEnds}).to_bytes();
  const Damage cases[] = {
      {incidence, keys::edge_incidence_key(kShard, kEdge), "x", "edge incidence value"},
      {incidence, keys::edge_incidence_key(kShard, kEdge),
       keys::edge_incidence_value({RoleSet::kBoth, {kAda, 2, kBob}}).to_bytes(),
       "edge/incidence tuple mismatch"},
      {incidence, keys::edge_incidence_key(kShard, kEdge),
       keys::edge_incidence_value({RoleSet::kSource, kEnds}).to_bytes(),
       "edge/incidence local ownership mismatch"},
      {incidence,
       keys::edge_history_key(kShard, kEdge),
       {},
       "active edge is missing lifecycle history"},
      {incidence, keys::edge_history_key(kShard, kEdge), tombstone,
       "active edge lifecycle history mismatch"},
      {incidence,
       keys::endpoint_incidence_key(kShard, kBob, Role::kTarget, kEdge),
       {},
       "edge is missing endpoint incidence"},
      {incidence,
       keys::endpoint_incidence_summary_key(kShard, kAda),
       {},
       "endpoint incidence summary is missing"},
      {incidence, keys::endpoint_incidence_summary_key(kShard, kAda), Bytes(72, '\0'),
       "zero endpoint incidence summary must be absent"},
      {incidence,
       keys::derived_incidence_key(kShard, kEdge, Role::kTarget, kEnds),
       {},
       "edge is missing derived incidence inventory"},
      {incidence, keys::derived_incidence_key(kShard, kEdge, Role::kTarget, kEnds), "x",
       "derived incidence value is not empty"},
      {incidence, keys::derived_incidence_key(kShard, kEdge, Role::kTarget, {kBob, 1, kBob}), "",
       "edge/derived incidence tuple mismatch"},
      {incidence,
       keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kAda),
       {},
       "edge is missing endpoint reverse witness"},
      {incidence, keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kBob), "",
       "unexpected edge endpoint witness row"},
      {Cf::kGOut, adjacency.out, {}, "g_edge is missing its exact g_out row"},
      {Cf::kGIn, adjacency.in, {}, "g_edge is missing its exact g_in row"},
      {Cf::kGIn, adjacency.in, "x", "derived index value is not empty"},
  };
  const auto check = [&](ApplyContext& ctx) { return validate_edge_incidence_exact(ctx, edge); };
  for (const Damage& damage : cases) {
    const std::optional<Bytes> healthy = store.get(damage.family, damage.key);
    inflict(damage);
    EXPECT_EQ(error_of(check), "malformed data: " + std::string(damage.text));
    inflict({damage.family, damage.key, healthy, ""});
    EXPECT_EQ(error_of(check), kNoError);
  }
  store.remove(incidence, keys::edge_incidence_key(kShard, kEdge));
  EXPECT_EQ(error_of(check),
            "graph storage layout requires upgrade: edge incidence index is missing; "
            "deterministic backfill required");
}

TEST_F(Incidence, AnEdgeWithoutARecordMustHaveLeftNoRow) {
  const Cf incidence = Cf::kGEdgeIncidence;
  const Damage manifest{incidence, keys::edge_incidence_key(kShard, kEdge),
                        keys::edge_incidence_value({RoleSet::kBoth, kEnds}).to_bytes(), ""};
  const Damage derived{incidence, keys::derived_incidence_key(kShard, kEdge, Role::kSource, kEnds),
                       "", ""};
  const Damage witness{
      incidence, keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kAda), "", ""};
  const auto history = [](EdgeState state) {
    return Damage{incidence, keys::edge_history_key(kShard, kEdge),
                  keys::edge_history_value({state, RoleSet::kBoth, kEnds}).to_bytes(), ""};
  };
  const Damage bad_history{incidence, keys::edge_history_key(kShard, kEdge), Bytes(36, '\3'), ""};

  const auto put = [](ApplyContext& ctx) {
    return validate_missing_edge_for_put(ctx, kEdge, {RoleSet::kBoth, {kBob, 2, kAda}});
  };
  const auto remove = [](ApplyContext& ctx) {
    return validate_missing_edge_for_delete(ctx, kEdge);
  };
  const struct {
    std::vector<Damage> rows;
    std::string text;
  } cases[] = {
      {{manifest}, "edge incidence manifest has no edge record"},
      {{derived}, "edge incidence authority has no edge record"},
      {{witness}, "edge incidence authority has no edge record"},
      {{bad_history}, "edge history value"},
      {{history(EdgeState::kActive)}, "active edge history is missing endpoint incidence"},
      {{history(EdgeState::kTombstoned), manifest}, "tombstoned edge retains incidence manifest"},
      {{history(EdgeState::kTombstoned), witness}, "tombstoned edge retains incidence authority"},
  };
  for (const auto& [rows, text] : cases) {
    for (const Damage& row : rows) inflict(row);
    EXPECT_EQ(error_of(put), "malformed data: " + text);
    EXPECT_EQ(error_of(remove), "malformed data: " + text);
    for (const Damage& row : rows) store.remove(row.family, row.key);
  }
  inflict(history(EdgeState::kTombstoned));
  EXPECT_EQ(error_of(put), kNoError);
  EXPECT_EQ(error_of(remove), kNoError);

  // Only the edge's record is lost.
  put_edge(edge);
  store.remove(Cf::kGEdge, keys::edge_key(kShard, kEdge));
  EXPECT_EQ(error_of(put), "malformed data: active edge history has no edge record");
  EXPECT_EQ(error_of(remove), "malformed data: active edge history has no edge record");
}

TEST_F(Incidence, ASummaryCountsExactlyTheRowsOfItsNode) {
  for (uint64_t i = 0; i < 300; ++i) {
    put_edge(edge_record(numbered_uuid(i), {kAda, 1, i % 7 == 0 ? kAda : kBob}));
  }
  const auto check = [](ApplyContext& ctx) {
    return validate_endpoint_incidence_summary(ctx, kAda);
  };
  const Key row = keys::endpoint_incidence_key(kShard, kAda, Role::kSource, numbered_uuid(299));
  const Key summary = keys::endpoint_incidence_summary_key(kShard, kAda);
  EXPECT_EQ(error_of(check), kNoError);

  store.remove(Cf::kGEdgeIncidence, row);
  EXPECT_EQ(error_of(check), "malformed data: endpoint incidence summary mismatch");
  store.put(Cf::kGEdgeIncidence, row, "x");
  EXPECT_EQ(error_of(check), "malformed data: endpoint incidence value is not empty");
  store.put(Cf::kGEdgeIncidence, row);
  store.remove(Cf::kGEdgeIncidence, summary);
  EXPECT_EQ(error_of(check), "malformed data: endpoint incidence summary is missing");

  store.put(Cf::kGEdgeIncidence, keys::endpoint_incidence_summary_key(kShard, kEdge), "x");
  EXPECT_EQ(
      error_of([](ApplyContext& ctx) { return validate_endpoint_incidence_summary(ctx, kEdge); }),
      "malformed data: zero endpoint incidence summary must be absent");
}

// What a batch is charged must not depend on what a replica happens to remember.
TEST_F(Incidence, ARememberedSummaryCostsTheSameBudget) {
  put_node(kAda, {.acl_tag = edge.acl_tag});
  put_node(kBob, {.acl_tag = edge.acl_tag});
  constexpr uint64_t kEdges = 1000;
  IncidenceMemory memory;
  size_t scans_saved = 0;
  for (uint64_t i = 0; i < kEdges; ++i) {
    OpenBatch warm(*store, kShard);
    ApplyContext ctx{.txn = warm.txn,
                     .store = *store,
                     .shard = kShard,
                     .write_origin = {},
                     .log_index = 1,
                     .tokenizer = warm.tokenizer,
                     .verified = memory};
    OpenBatch cold(*store, kShard);
    edge.edge_uuid = numbered_uuid(i).to_bytes();
    if (i % 5 == 0) std::swap(edge.src, edge.dst);
    ASSERT_OK(graph::put_edge(ctx, edge, EdgeSide::kOwn));
    ASSERT_OK(graph::put_edge(cold.ctx, edge, EdgeSide::kOwn));
    ASSERT_EQ(ctx.budget.rows_used(), cold.ctx.budget.rows_used());
    ASSERT_EQ(ctx.budget.bytes_used(), cold.ctx.budget.bytes_used());
    ASSERT_OK(warm.txn.commit());
    const auto summary = keys::parse_endpoint_incidence_summary_value(
        *store.get(Cf::kGEdgeIncidence, keys::endpoint_incidence_summary_key(kShard, kAda)));
    if (memory.knows(kAda, *summary)) ++scans_saved;
  }
  EXPECT_EQ(scans_saved, kEdges);

  memory.forget_all();
  EXPECT_FALSE(memory.knows(kAda, {}));
}

// Otherwise a large import into a busy node would exceed what a batch may read.
TEST_F(Incidence, EachNewEdgeOfABatchIsChargedTheSameHoweverManyTheNodeHas) {
  put_node(kAda, {.acl_tag = edge.acl_tag});
  put_node(kBob, {.acl_tag = edge.acl_tag});
  OpenBatch batch(*store, kShard);
  std::set<uint64_t> charges;
  for (uint64_t i = 0; i < 100; ++i) {
    const uint64_t before = batch.ctx.budget.rows_used();
    edge.edge_uuid = numbered_uuid(i).to_bytes();
    ASSERT_OK(graph::put_edge(batch.ctx, edge, EdgeSide::kOwn));
    charges.insert(batch.ctx.budget.rows_used() - before);
  }
  EXPECT_THAT(charges, testing::SizeIs(1));
}

}  // namespace
}  // namespace kelbrant::graph
