#include "graph/tree.h"

#include <limits>

#include <fmt/core.h>

#include "graph/testing/shard_fixture.h"

namespace kelbrant::graph {
namespace {

using namespace std::string_view_literals;
using testing::ElementsAre;

class Tree : public ShardTest {
 protected:
  static constexpr uint16_t kIsPartOf = 6;

  Tree() { store->names().add({.etypes = {{"IS_PART_OF", kIsPartOf}}}); }

  static Uuid16 node(uint64_t number) { return numbered_uuid(number); }

  void add_nodes(uint64_t count) const {
    for (uint64_t i = 0; i < count; ++i) put_node(node(i), {.name = fmt::format("N{}", i)});
  }

  void link(uint64_t parent, uint64_t child, uint32_t ordinal) const {
    put_edge(edge_record(is_part_of_edge_uuid(node(parent), node(child)),
                         {node(parent), kIsPartOf, node(child)}));
    Bytes value;
    append_be(value, ordinal);
    store.put(Cf::kOrdTree, keys::ord_tree_key(kShard, node(parent), node(child)), value);
  }

  uint64_t depth_of(uint64_t number) const { return must(in_txn(tree_depth, node(number))); }

  std::optional<pb::TreeNode> tree_at(uint64_t root) const {
    return must(in_txn(get_tree, node(root), kEveryNode));
  }

  // "N0(N1 N2)"
  static std::string outline(const pb::TreeNode& tree) {
    std::string text = tree.name;
    for (const pb::TreeNode& child : tree.children) {
      text += (&child == &tree.children.front() ? '(' : ' ') + outline(child);
    }
    return tree.children.empty() ? text : text + ')';
  }
};

TEST_F(Tree, AChainIsCutAfter21Levels) {
  add_nodes(25);
  for (uint64_t i = 1; i < 25; ++i) link(i - 1, i, 0);

  const pb::TreeNode root = tree_at(0).value();
  int levels = 1;
  for (const pb::TreeNode* at = &root; !at->children.empty(); at = &at->children[0]) ++levels;
  EXPECT_EQ(levels, 21);

  for (const auto& [below_root, depth] : {std::pair(0, 1), {1, 2}, {19, 20}, {20, 21}, {24, 21}}) {
    EXPECT_EQ(depth_of(below_root), depth);
  }
}

TEST_F(Tree, ANodeThatIsMetAgainComesWithoutChildren) {
  add_nodes(5);
  link(0, 1, 0);
  link(0, 2, 1);
  link(1, 3, 0);
  link(2, 3, 0);
  link(3, 4, 0);
  EXPECT_EQ(depth_of(4), 4);
  link(4, 0, 0);
  EXPECT_EQ(outline(tree_at(0).value()), "N0(N1(N3(N4(N0))) N2(N3))");
  EXPECT_EQ(depth_of(4), 21);
}

TEST_F(Tree, ANodeCarriesItsFirstLabelItsGroupAndItsOrdinal) {
  put_node(node(0), {.labels = {4, 1}, .name = "root", .group_id = "g"});
  put_node(node(1), {.labels = {99}, .name = "step", .group_id = "h"});
  link(0, 1, 3);
  const pb::TreeNode step{
      .uuid = node(1).to_bytes(), .name = "step", .group_id = "h", .ordinal = 3};
  EXPECT_EQ(tree_at(0), (pb::TreeNode{node(0).to_bytes(), "root", "Saga", "g", 0, {step}}));
  EXPECT_EQ(tree_at(2), std::nullopt);
}

TEST_F(Tree, ADeletedChildKeepsItsOrdinalButNotItsName) {
  add_nodes(6);
  link(0, 3, 0);
  link(0, 2, 256);
  link(0, 1, 256);
  link(0, 4, 300);
  store.remove(Cf::kGNode, keys::node_key(kShard, node(4)));
  store.put(Cf::kOrdTree, keys::ord_tree_key(kShard, node(0), node(5)), "\x7f\x7f\x7f");

  EXPECT_THAT(must(in_txn(tree_children, node(0))),
              ElementsAre(TreeChild{0, node(3)}, TreeChild{256, node(1)}, TreeChild{256, node(2)},
                          TreeChild{300, node(4)}));
  EXPECT_EQ(outline(tree_at(0).value()), "N0(N3 N1 N2)");

  const std::string names[] = {"n1", "n4", "n5"};
  KnownChildren children(store->begin(), *store, kShard, kEveryNode);
  const Siblings& siblings = *must(children.of(node(0), names));
  const auto expect = [&](uint32_t next, uint32_t unused, std::optional<TreeChild> last) {
    EXPECT_EQ(siblings.by_name.at("n1"), (TreeChild{256, node(1)}));
    EXPECT_EQ(siblings.by_name.at("n4"), std::nullopt);
    EXPECT_EQ(siblings.by_name.at("n5"), last);
    EXPECT_EQ(siblings.next_ordinal, next);
    EXPECT_EQ(siblings.unused_ordinal, unused);
  };
  expect(257, 301, std::nullopt);
  // Others add to this node and to another one meanwhile.
  constexpr uint32_t kLast = std::numeric_limits<uint32_t>::max();
  link(0, 5, kLast);
  link(1, 2, 7);
  EXPECT_TRUE(must(children.catch_up(store->begin())));
  expect(kLast, kLast, TreeChild{kLast, node(5)});
  store.remove(Cf::kGNode, keys::node_key(kShard, node(1)));
  EXPECT_FALSE(must(children.catch_up(store->begin())));

  store.put(Cf::kOrdTree, keys::ord_tree_parent_prefix(kShard, node(0)));
  EXPECT_EQ(error_text(in_txn(tree_children, node(0))), "malformed data: ord_tree key");
}

TEST(TreeNames, AreTrimmedAndLoweredByUnicodeRules) {
  const std::pair<const char*, const char*> cases[] = {
      {"  Buy  Milk\t\n", "buy  milk"},
      {"\u3000\u00a0ÄPFEL\u2028\u0085", "äpfel"},
      {"\u200bx\x1f", "\u200bx\x1f"},
      {"ΟΔΟΣ ", "οδος"},
      {"İ", "i\u0307"},
      {" \t", ""},
  };
  for (const auto& [name, normalized] : cases) EXPECT_EQ(normalize_name(name), normalized);
}

TEST(TreeIdentifiers, HashTheirPartsInAFixedLayout) {
  EXPECT_EQ(tree_root_uuid("g", "Plan", "r"),
            Uuid16::from_digest(blake3("kelbrant.tree.root.v1g\0Plan\0r"sv)));
  EXPECT_EQ(
      is_part_of_edge_uuid(filled_uuid(1), filled_uuid(2)),
      Uuid16::from_digest(blake3("kelbrant.tree.is_part_of.v1" + Bytes(16, 1) + Bytes(16, 2))));
  EXPECT_EQ(build_put_tree_ordinal(filled_uuid(1), filled_uuid(2), 3),
            pb::Effect::put_tree_ordinal({Bytes(16, 1), Bytes(16, 2), 3}));
}

}  // namespace
}  // namespace kelbrant::graph
