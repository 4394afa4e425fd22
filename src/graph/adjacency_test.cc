#include "graph/adjacency.h"

#include <algorithm>
#include <tuple>

#include "base/random.h"
#include "graph/records.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using storage::EdgeEnds;
using storage::Role;
using storage::RoleSet;
using testing::ElementsAre;
using testing::IsEmpty;

class Adjacency : public ShardTest {
 protected:
  Result<std::vector<Neighbor>> expand(Role role, const Uuid16& node,
                                       std::optional<uint16_t> etype = {}) const {
    return in_txn(role == Role::kSource ? expand_out : expand_in, node, etype, std::stop_token());
  }

  const Uuid16 a = filled_uuid(0xa0), b = filled_uuid(0xb0), edge = filled_uuid(0xe0);
  const EdgeEnds ends{a, 1, b};
};

TEST_F(Adjacency, AnEdgeBetweenShardsIsSeenOnlyFromTheSideHeldHere) {
  pb::EdgeRecord outgoing = edge_record(edge, ends);
  outgoing.dst_shard = kShard + 1;
  put_edge(outgoing, RoleSet::kSource);
  EXPECT_THAT(must(expand(Role::kSource, a)), ElementsAre(Neighbor{b, edge, 1}));
  EXPECT_THAT(must(expand(Role::kTarget, b)), IsEmpty());

  pb::EdgeRecord mirror = edge_record(filled_uuid(0xe1), {b, 1, a});
  mirror.dst_shard = kShard;
  put_edge(mirror, RoleSet::kTarget);
  EXPECT_THAT(must(expand(Role::kTarget, a)), ElementsAre(Neighbor{b, filled_uuid(0xe1), 1}));
  EXPECT_THAT(must(expand(Role::kSource, b)), IsEmpty());
}

TEST_F(Adjacency, AnEdgeCountsOnlyIfItsRecordAgrees) {
  put_edge(edge_record(edge, ends));
  const auto record_with = [&](auto change) {
    pb::EdgeRecord record = edge_record(edge, ends);
    change(record);
    return wire::encode(record);
  };

  const Key key = keys::edge_key(kShard, edge);
  const Bytes sound = store.get(Cf::kGEdge, key).value();
  for (const Role role : storage::kRoles) {
    const Uuid16& node = ends.endpoint(role);
    const struct {
      std::optional<Bytes> record;
      std::string_view error = kNoError;
    } cases[] = {
        {std::nullopt},
        {record_with([](auto& r) { r.etype = 2; })},
        {record_with([](auto& r) { r.src = r.dst; })},
        {record_with([](auto& r) { r.dst = r.src; })},
        {record_with([](auto& r) { r.fact.resize(kMaxRecordSize); }),
         "malformed data: stored edge exceeds maximum encoded size"},
        {record_with([](auto& r) { r.edge_uuid.pop_back(); }),
         "malformed data: stored edge uuid is not 16 bytes"},
        {record_with([](auto& r) { r.src.pop_back(); }),
         "malformed data: stored src uuid is not 16 bytes"},
        {record_with([](auto& r) { r.dst.pop_back(); }),
         "malformed data: stored dst uuid is not 16 bytes"},
        {record_with([](auto& r) { r.etype = 65537; }),
         "malformed data: stored edge type exceeds u16"},
        {record_with([](auto& r) { r.edge_uuid = r.src; }),
         "malformed data: g_edge key/record mismatch"},
    };
    for (const auto& damage : cases) {
      SCOPED_TRACE(testing::Message() << "role " << int(role) << ", case " << &damage - cases);
      damage.record ? store.put(Cf::kGEdge, key, *damage.record) : store.remove(Cf::kGEdge, key);

      const auto neighbors = expand(role, node);
      EXPECT_EQ(error_text(neighbors), damage.error);
      EXPECT_TRUE(!neighbors || neighbors->empty());

      store.put(Cf::kGEdge, key, sound);
      ASSERT_EQ(must(expand(role, node)).size(), 1);
    }
  }
}

TEST_F(Adjacency, ARandomGraphReadsBackInOrder) {
  constexpr uint64_t kNodes = 4;
  Random random(test_seed());
  std::vector<Neighbor> expected[kNodes][2];
  for (int i = 0; i < 1500; ++i) {
    const uint64_t from = random.below(kNodes), to = random.below(kNodes);
    const EdgeEnds link{numbered_uuid(from),
                        static_cast<uint16_t>(random.one_in(50) ? 3 : 255 + random.below(2)),
                        numbered_uuid(to)};
    const Uuid16 uuid = numbered_uuid(random.next());
    put_edge(edge_record(uuid, link));
    expected[from][0].push_back({link.dst, uuid, link.etype});
    expected[to][1].push_back({link.src, uuid, link.etype});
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
        EXPECT_EQ(
            must(in_txn(expand_pair, numbered_uuid(node), other, std::nullopt, std::stop_token())),
            pair);
        std::erase_if(pair, [](const Neighbor& n) { return n.etype != 255; });
        EXPECT_EQ(
            must(in_txn(expand_pair, numbered_uuid(node), other, uint16_t{255}, std::stop_token())),
            pair);
      }
      std::erase_if(neighbors, [](const Neighbor& n) { return n.etype != 3; });
      EXPECT_EQ(must(expand(role, numbered_uuid(node), 3)), neighbors);
    }
  }
}

}  // namespace
}  // namespace kelbrant::graph
