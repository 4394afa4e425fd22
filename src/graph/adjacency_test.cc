#include "graph/adjacency.h"

#include <algorithm>
#include <tuple>

#include "base/random.h"
#include "graph/records.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::EdgeState;
using storage::Role;
using storage::RoleSet;
using testing::ElementsAre;
using testing::IsEmpty;

class Adjacency : public ShardTest {
 protected:
  Result<std::vector<Neighbor>> expand(Role role, const Uuid16& node,
                                       std::optional<uint16_t> etype = {}) const {
    return in_txn(role == Role::kSource ? expand_out : expand_in, node, etype, kGoOn);
  }

  const Uuid16 a = filled_uuid(0xa0), b = filled_uuid(0xb0), edge = filled_uuid(0xe0);
  const EdgeEnds ends{a, 1, b};
};

TEST_F(Adjacency, AnEdgeBetweenShardsIsSeenOnlyFromTheSideHeldHere) {
  pb::EdgeRecord outgoing = edge_record(edge, ends);
  outgoing.dst_shard = kShard + 1;
  put_edge(outgoing, RoleSet::kSource);
  // A stray row does not make the missing side of the edge appear.
  store.put(Cf::kGIn, keys::adjacency_key(kShard, Role::kTarget, ends, edge));
  EXPECT_THAT(must(expand(Role::kSource, a)), ElementsAre(Neighbor{b, edge, 1}));
  EXPECT_THAT(must(expand(Role::kTarget, b)), IsEmpty());

  pb::EdgeRecord mirror = edge_record(filled_uuid(0xe1), {b, 1, a});
  mirror.dst_shard = kShard;
  put_edge(mirror, RoleSet::kTarget);
  EXPECT_THAT(must(expand(Role::kTarget, a)), ElementsAre(Neighbor{b, filled_uuid(0xe1), 1}));
  EXPECT_THAT(must(expand(Role::kSource, b)), IsEmpty());
}

TEST_F(Adjacency, AnEdgeCountsOnlyIfEveryOneOfItsRowsAgrees) {
  put_edge(edge_record(edge, ends));
  const auto record_with = [&](auto change) {
    pb::EdgeRecord record = edge_record(edge, ends);
    change(record);
    return wire::encode(record);
  };
  const auto manifest_of = [](RoleSet roles, EdgeEnds other) {
    return keys::edge_incidence_value({roles, other}).to_bytes();
  };
  const auto history_of = [](EdgeState state, RoleSet roles, EdgeEnds other) {
    return keys::edge_history_value({state, roles, other}).to_bytes();
  };

  for (const Role role : storage::kRoles) {
    using Place = std::pair<Cf, Key>;
    const Uuid16& node = ends.endpoint(role);
    constexpr Cf kIncidence = Cf::kGEdgeIncidence;
    const Place record{Cf::kGEdge, keys::edge_key(kShard, edge)};
    const Place manifest{kIncidence, keys::edge_incidence_key(kShard, edge)};
    const Place history{kIncidence, keys::edge_history_key(kShard, edge)};
    const Place derived{kIncidence, keys::derived_incidence_key(kShard, edge, role, ends)};
    const Place endpoint{kIncidence, keys::endpoint_incidence_key(kShard, node, role, edge)};
    const Place witness{kIncidence, keys::edge_endpoint_incidence_key(kShard, edge, role, node)};
    const RoleSet other_side = role == Role::kSource ? RoleSet::kTarget : RoleSet::kSource;

    const struct {
      Place place;
      std::optional<Bytes> value;
      std::string_view error = kNoError;
    } cases[] = {
        {record, std::nullopt},
        {record, record_with([](auto& r) { r.etype = 2; })},
        {record, record_with([](auto& r) { r.src = r.dst; })},
        {record, record_with([](auto& r) { r.dst = r.src; })},
        {record, record_with([](auto& r) { r.fact.resize(kMaxRecordSize); }),
         "malformed data: stored edge exceeds maximum encoded size"},
        {record, record_with([](auto& r) { r.edge_uuid.pop_back(); }),
         "malformed data: stored edge uuid is not 16 bytes"},
        {record, record_with([](auto& r) { r.src.pop_back(); }),
         "malformed data: stored src uuid is not 16 bytes"},
        {record, record_with([](auto& r) { r.dst.pop_back(); }),
         "malformed data: stored dst uuid is not 16 bytes"},
        {record, record_with([](auto& r) { r.etype = 65537; }),
         "malformed data: stored edge type exceeds u16"},
        {record, record_with([](auto& r) { r.edge_uuid = r.src; }),
         "malformed data: g_edge key/record mismatch"},
        {manifest, manifest_of(RoleSet::kSource, ends),
         role == Role::kSource ? "malformed data: edge/incidence local ownership mismatch"
                               : kNoError},
        {manifest, std::nullopt,
         "graph storage layout requires upgrade: edge incidence index is missing; deterministic "
         "backfill required"},
        {manifest, "x", "malformed data: edge incidence value"},
        {manifest, manifest_of(RoleSet::kBoth, {a, 2, b})},
        {manifest, manifest_of(other_side, ends)},
        {history, std::nullopt},
        {history, "x", "malformed data: edge history value"},
        {history, history_of(EdgeState::kTombstoned, RoleSet::kBoth, ends)},
        {history, history_of(EdgeState::kActive, RoleSet::kSource, ends)},
        {history, history_of(EdgeState::kActive, RoleSet::kBoth, {a, 1, a})},
        {derived, std::nullopt},
        {derived, "x"},
        {endpoint, std::nullopt},
        {endpoint, "x"},
        {witness, std::nullopt},
        {witness, "x"},
    };
    for (const auto& damage : cases) {
      SCOPED_TRACE(testing::Message() << "role " << int(role) << ", case " << &damage - cases);
      const auto& [family, key] = damage.place;
      const Bytes sound = store.get(family, key).value();
      damage.value ? store.put(family, key, *damage.value) : store.remove(family, key);

      const auto neighbors = expand(role, node);
      EXPECT_EQ(error_text(neighbors), damage.error);
      EXPECT_TRUE(!neighbors || neighbors->empty());

      store.put(family, key, sound);
      ASSERT_EQ(must(expand(role, node)).size(), 1);
    }
  }
}

TEST_F(Adjacency, ARandomGraphWithMissingEndpointRowsReadsBackInOrder) {
  constexpr uint64_t kNodes = 4;
  // Type 3 is rare, so that its few endpoint rows are far apart among the node's others.
  const auto random_etype = [](Random& random) -> uint16_t {
    return random.one_in(50) ? 3 : 255 + random.below(2);
  };
  Random random(test_seed());
  std::vector<Neighbor> expected[kNodes][2];
  for (int i = 0; i < 1500; ++i) {
    const uint64_t from = random.below(kNodes), to = random.below(kNodes);
    const EdgeEnds link{numbered_uuid(from), random_etype(random), numbered_uuid(to)};
    const Uuid16 uuid = numbered_uuid(random.next());
    put_edge(edge_record(uuid, link));
    for (const Role role : storage::kRoles) {
      const bool outbound = role == Role::kSource;
      if (random.one_in(10)) {
        store.remove(Cf::kGEdgeIncidence,
                     keys::endpoint_incidence_key(kShard, link.endpoint(role), role, uuid));
      } else {
        expected[outbound ? from : to][int(role)].push_back(
            {outbound ? link.dst : link.src, uuid, link.etype});
      }
    }
    if (i == 1000) store.reopen();
  }

  for (uint64_t node = 0; node < kNodes; ++node) {
    for (const Role role : storage::kRoles) {
      std::vector<Neighbor>& neighbors = expected[node][int(role)];
      std::ranges::sort(neighbors, {},
                        [](const Neighbor& n) { return std::tie(n.etype, n.other, n.edge); });
      EXPECT_EQ(must(expand(role, numbered_uuid(node))), neighbors);
      const auto expand_pair = role == Role::kSource ? expand_out_to : expand_in_from;
      for (uint64_t i = 0; i < kNodes; ++i) {
        const Uuid16 other = numbered_uuid(i);
        std::vector<Neighbor> pair = neighbors;
        std::erase_if(pair, [&](const Neighbor& n) { return n.other != other; });
        EXPECT_EQ(must(in_txn(expand_pair, numbered_uuid(node), other, std::nullopt, kGoOn)), pair);
        std::erase_if(pair, [](const Neighbor& n) { return n.etype != 255; });
        EXPECT_EQ(must(in_txn(expand_pair, numbered_uuid(node), other, uint16_t{255}, kGoOn)),
                  pair);
      }
      std::erase_if(neighbors, [](const Neighbor& n) { return n.etype != 3; });
      EXPECT_EQ(must(expand(role, numbered_uuid(node), 3)), neighbors);
    }
  }
}

}  // namespace
}  // namespace kelbrant::graph
