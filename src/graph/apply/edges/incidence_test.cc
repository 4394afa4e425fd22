#include "graph/apply/edges/incidence.h"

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

class Incidence : public ShardTest {
 protected:
  // In place of what is stored under the key; nothing if there is to be no row.
  void set(Cf family, const Key& key, const std::optional<Bytes>& value) const {
    value ? store.put(family, key, *value) : store.remove(family, key);
  }

  template <typename Check>
  std::string error_of(Check check) const {
    OpenBatch batch(*store, kShard);
    return error_text(check(batch.ctx));
  }

  static Bytes history(EdgeState state) {
    return keys::edge_history_value({state, RoleSet::kBoth, kEnds}).to_bytes();
  }

  static constexpr Cf kIncidence = Cf::kGEdgeIncidence;
  const Key manifest = keys::edge_incidence_key(kShard, kEdge);
  const Key history_key = keys::edge_history_key(kShard, kEdge);
};

TEST_F(Incidence, AnyRowThatDisagreesWithAnEdgeIsNoticed) {
  const pb::EdgeRecord edge = edge_record(kEdge, kEnds);
  put_edge(edge);
  const auto sides = [](RoleSet roles, const EdgeEnds& ends) {
    return keys::edge_incidence_value({roles, ends}).to_bytes();
  };
  const Key derived = keys::derived_incidence_key(kShard, kEdge, Role::kTarget, kEnds);
  const Key witness = keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kAda);
  const Key out = keys::adjacency_key(kShard, Role::kSource, kEnds, kEdge);
  const Key in = keys::adjacency_key(kShard, Role::kTarget, kEnds, kEdge);
  const struct {
    Cf family;
    Key key;
    std::optional<Bytes> value;
    std::string_view text;
  } cases[] = {
      {kIncidence, manifest, "x", "edge incidence value"},
      {kIncidence, manifest, sides(RoleSet::kBoth, {kAda, 2, kBob}),
       "edge/incidence tuple mismatch"},
      {kIncidence, manifest, sides(RoleSet::kSource, kEnds),
       "edge/incidence local ownership mismatch"},
      {kIncidence, history_key, std::nullopt, "active edge is missing lifecycle history"},
      {kIncidence, history_key, "x", "active edge lifecycle history mismatch"},
      {kIncidence, history_key, history(EdgeState::kTombstoned),
       "active edge lifecycle history mismatch"},
      {kIncidence, keys::endpoint_incidence_key(kShard, kBob, Role::kTarget, kEdge), std::nullopt,
       "edge is missing endpoint incidence"},
      {kIncidence, derived, std::nullopt, "edge is missing derived incidence inventory"},
      {kIncidence, derived, "x", "derived incidence value is not empty"},
      {kIncidence, witness, std::nullopt, "edge is missing endpoint reverse witness"},
      {kIncidence, witness, "x", "edge endpoint witness value is not empty"},
      {Cf::kGOut, out, std::nullopt, "g_edge is missing its exact g_out row"},
      {Cf::kGIn, in, std::nullopt, "g_edge is missing its exact g_in row"},
      {Cf::kGIn, in, "x", "derived index value is not empty"},
  };
  const auto check = [&](ApplyContext& ctx) { return stored_edge_sides(ctx, edge); };
  for (const auto& [family, key, value, text] : cases) {
    const std::optional<Bytes> sound = store.get(family, key);
    set(family, key, value);
    EXPECT_EQ(error_of(check), "malformed data: " + std::string(text));
    set(family, key, sound);
    EXPECT_EQ(error_of(check), kNoError);
  }
  const std::pair<std::pair<Key, Key>, std::string_view> moved[] = {
      {{derived, keys::derived_incidence_key(kShard, kEdge, Role::kTarget, {kBob, 1, kBob})},
       "edge/derived incidence tuple mismatch"},
      {{witness, keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kBob)},
       "unexpected edge endpoint witness row"},
      {{derived, Key::of(derived.view(), "x")}, "derived incidence key"},
      {{witness, Key::of(witness.view(), "x")}, "edge endpoint witness key"},
  };
  for (const auto& [rows, text] : moved) {
    store.remove(kIncidence, rows.first);
    store.put(kIncidence, rows.second);
    EXPECT_EQ(error_of(check), "malformed data: " + std::string(text));
    store.remove(kIncidence, rows.second);
    store.put(kIncidence, rows.first);
  }
  store.remove(kIncidence, manifest);
  EXPECT_EQ(error_of(check),
            "graph storage layout requires upgrade: edge incidence index is missing; "
            "deterministic backfill required");
}

TEST_F(Incidence, AnEdgeWithoutARecordMayHaveLeftOnlyItsHistory) {
  const Key endpoint = keys::endpoint_incidence_key(kShard, kAda, Role::kSource, kEdge);
  const Key derived = keys::derived_incidence_key(kShard, kEdge, Role::kSource, kEnds);
  const Key witness = keys::edge_endpoint_incidence_key(kShard, kEdge, Role::kSource, kAda);
  const Bytes active = history(EdgeState::kActive), deleted = history(EdgeState::kTombstoned);
  const EdgeSides sides{RoleSet::kBoth, kEnds};
  const auto put = [&](ApplyContext& ctx) { return check_missing_edge(ctx, kEdge, &sides); };
  const auto remove = [](ApplyContext& ctx) { return check_missing_edge(ctx, kEdge); };
  const struct {
    std::optional<Bytes> history;
    Key row;
    std::string_view text;
    bool stops_put = true;
    bool stops_removal = true;
  } cases[] = {
      {std::nullopt, manifest, "edge incidence manifest has no edge record"},
      {std::nullopt, endpoint, "endpoint incidence authority has no edge record", true, false},
      {std::nullopt, derived, "edge incidence authority has no edge record", false, true},
      {std::nullopt, witness, "edge incidence authority has no edge record", false, true},
      {active, endpoint, "active edge history is missing endpoint incidence"},
      {deleted, manifest, "tombstoned edge retains incidence manifest"},
      {deleted, endpoint, "tombstoned edge retains endpoint incidence"},
      {deleted, derived, "tombstoned edge retains incidence authority"},
      {deleted, witness, "tombstoned edge retains incidence authority"},
  };
  for (const auto& [history, row, text, stops_put, stops_removal] : cases) {
    set(kIncidence, history_key, history);
    store.put(kIncidence, row);
    const std::string error = "malformed data: " + std::string(text);
    EXPECT_EQ(error_of(put), stops_put ? error : kNoError);
    EXPECT_EQ(error_of(remove), stops_removal ? error : kNoError);
    store.remove(kIncidence, row);
  }
  EXPECT_EQ(error_of(put), kNoError);
  EXPECT_EQ(error_of(remove), kNoError);

  put_edge(edge_record(kEdge, kEnds));
  store.remove(Cf::kGEdge, keys::edge_key(kShard, kEdge));
  EXPECT_EQ(error_of(put), "malformed data: active edge history has no edge record");
}

TEST_F(Incidence, ANodesEdgesAreExactlyThoseOfItsSummary) {
  std::vector<Uuid16> edges;
  for (uint64_t i = 0; i < 300; ++i) {
    edges.push_back(numbered_uuid(i));
    put_edge(edge_record(edges.back(), {kAda, 1, i % 7 == 0 ? kAda : kBob}));
  }
  const auto list = [](ApplyContext& ctx) { return incident_edges(ctx, kAda); };
  OpenBatch batch(*store, kShard);
  EXPECT_EQ(must(list(batch.ctx)), edges);

  const Key row = keys::adjacency_key(kShard, Role::kSource, kEnds, edges.back());
  const Key summary = keys::endpoint_incidence_summary_key(kShard, kAda);
  store.remove(Cf::kGOut, row);
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence summary mismatch");
  store.put(Cf::kGOut, row, "x");
  EXPECT_EQ(error_of(list), "malformed data: adjacency value is not empty");
  store.put(Cf::kGOut, row);
  store.remove(kIncidence, summary);
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence summary is missing");
  store.put(kIncidence, summary, "x");
  EXPECT_EQ(error_of(list), "malformed data: endpoint incidence summary value");

  store.reopen();
  disk.fail_always(FaultFileSystem::on(FileOp::kRead, "cf-g_out/"));
  EXPECT_EQ(error_of(list), "authorization iterator failure: io error: Input/output error");
}

// A loop's two rows. Their digests were computed with `b3sum`.
TEST_F(Incidence, ASummaryHasTheDigestsOfItsRows) {
  put_edge(edge_record(kEdge, {kAda, 1, kAda}));
  const Key key = keys::endpoint_incidence_summary_key(kShard, kAda);
  EXPECT_EQ(store.get(kIncidence, key), hex_bytes("0000000000000002"
                                                  "78fad3c424bdbdfb9da48ef2e9701835"
                                                  "029dcc6c0d5ae9bb9079bf3c6e238205"
                                                  "7afcec095b42420461d56efd167edf45"
                                                  "12ddf171b15b0e446d8640c091c39329"));
}

}  // namespace
}  // namespace kelbrant::graph
