#include "graph/records.h"

#include "graph/acl.h"
#include "graph/read_mode.h"
#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using testing::ElementsAre;
using Records = ShardTest;

TEST_F(Records, AreFoundByUuidInTheirOwnFamily) {
  const Uuid16 node = filled_uuid(1), edge = filled_uuid(2);
  put_node(node, {.name = "Ada"});
  put_edge(edge_record(edge, {node, 1, node}));
  EXPECT_EQ(must(in_txn(get_node, node)).value().name, "Ada");
  EXPECT_EQ(must(in_txn(get_edge, edge)), edge_record(edge, {node, 1, node}));
  EXPECT_EQ(must(in_txn(get_node, edge)), std::nullopt);
  EXPECT_EQ(must(in_txn(get_edge, node)), std::nullopt);

  store.put(Cf::kGNode, keys::node_key(kShard, node), kUndecodable);
  EXPECT_EQ(error_code(in_txn(get_node, node)), Error::kDamaged);
}

TEST_F(Records, AGroupListsOnlyItsOwn) {
  const auto list = [&](const GroupList& wanted) {
    std::vector<Uuid16> found;
    must(in_txn([&](const ShardView& at) {
      return scan_group(at, wanted, [&](const Uuid16& uuid, ByteView) {
        found.push_back(uuid);
        return Result<storage::Walk>(storage::Walk::kContinue);
      });
    }));
    return found;
  };
  const Uuid16 a = filled_uuid(1), b = filled_uuid(2), c = filled_uuid(3);
  put_node(b, {.group_id = "g"});
  put_node(a, {.group_id = "g"});
  put_node(c, {.group_id = "other"});
  put_edge(edge_record(c, {a, 1, b}));
  store.put(Cf::kXGroup,
            keys::group_key(kShard, storage::group_digest("g"), storage::ElementKind::kNode, 9, b));
  EXPECT_THAT(list({.group_id = "g"}), ElementsAre(a, b));
  EXPECT_THAT(list({.group_id = "g", .after = a}), ElementsAre(b));
  EXPECT_THAT(list({.group_id = "g", .label = 9}), ElementsAre(b));
  EXPECT_THAT(list({.group_id = "", .kind = storage::ElementKind::kEdge}), ElementsAre(c));
}

TEST_F(Records, AUniqueNameBelongsToItsNodeWhileThatExists) {
  const Uuid16 ada = filled_uuid(1);
  const Key entry = keys::unique_entity_key(kShard, "g", "ada");
  put_node(ada);
  store.put(Cf::kXRange, entry, ada.view());
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "g", "ada")), ada);
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "ga", "da")), std::nullopt);

  store.remove(Cf::kGNode, keys::node_key(kShard, ada));
  EXPECT_EQ(must(get_unique_entity(*store, kShard, "g", "ada")), std::nullopt);

  store.put(Cf::kXRange, entry, ada.view().substr(1));
  EXPECT_EQ(error_text(get_unique_entity(*store, kShard, "g", "ada")),
            "malformed data: uniqueness-index value is not 16 bytes");
}

TEST(ReadMode, APolicyBoundsValidTimeButNotTransactionTime) {
  using enum ReadMode::Kind;
  constexpr int64_t kNow = 1000;
  const struct {
    std::optional<int64_t> as_of, as_of_max, tx_at;
    ReadMode expected;
  } cases[] = {
      {{}, {}, {}, {kCurrent, kNow}}, {{}, kNow, {}, {kCurrent, kNow}},
      {{}, 990, {}, {kAsOf, 990}},    {100, 50, {}, {kAsOf, 50}},
      {50, 100, {}, {kAsOf, 50}},     {2000, {}, {}, {kAsOf, 2000}},
      {10, 50, 70, {kTxAt, 70}},
  };
  for (const auto& [as_of, as_of_max, tx_at, expected] : cases) {
    EXPECT_EQ(ReadMode::resolve(as_of, as_of_max, tx_at, kNow), expected);
  }
}

TEST(Acl, AListAdmitsExactlyItsTags) {
  const AclScope allowed({{AclTag::Kind::kPackScope, 2}, {AclTag::Kind::kGroup, 1}});
  const std::pair<const char*, bool> cases[] = {
      {"00 0000000000000001", true},  {"02 0000000000000002", true},
      {"01 0000000000000001", false}, {"03 0000000000000001", false},
      {"00 00000000000001", false},   {"00 0000000000000001 00", false},
  };
  for (const auto& [stored, admitted] : cases) {
    const pb::NodeRecord record{.acl_tag = hex_bytes(stored)};
    EXPECT_EQ(allowed.admits(record), admitted) << stored;
    EXPECT_EQ(allowed.admits(RecordAccess::of(record)), admitted) << stored;
    EXPECT_TRUE(AclScope::all().admits(record)) << stored;
    EXPECT_FALSE(AclScope(std::vector<AclTag>()).admits(record)) << stored;
  }
}

TEST(Acl, ANameKeepsOutGroupsWithTheSameTag) {
  const auto record = [](std::string group_id, AclTag::Kind kind) {
    return pb::NodeRecord{.group_id = std::move(group_id), .acl_tag = AclTag{kind, 1}.to_bytes()};
  };
  const pb::NodeRecord own = record("alpha", AclTag::Kind::kGroup);
  const pb::NodeRecord other = record("beta", AclTag::Kind::kGroup);
  const pb::NodeRecord document = record("", AclTag::Kind::kContent);
  const std::vector<AclTag> tags = {{AclTag::Kind::kGroup, 1}, {AclTag::Kind::kContent, 1}};
  const AclScope any(tags);
  const AclScope alpha = AclScope(tags).of_groups_only({"gamma", "alpha"});
  for (const auto& [node, is_others] : {std::pair(own, false), {other, true}, {document, false}}) {
    EXPECT_TRUE(any.admits(node));
    EXPECT_EQ(alpha.admits(node), !is_others);
    EXPECT_EQ(alpha.admits(RecordAccess::of(node)), !is_others);
  }
}

}  // namespace
}  // namespace kelbrant::graph
