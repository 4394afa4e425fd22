// The graph's state machine behind a real group.

#include <utility>

#include "exec/replica/embedded_node.h"
#include "exec/replica/testing/commands.h"
#include "graph/apply/packs/records.h"
#include "graph/builtins/names.h"
#include "storage/testing/test_store.h"

namespace kelbrant::exec {
namespace {

using storage::AclTag;
using storage::filled_uuid;

constexpr uint64_t kScope = 5;
constexpr std::string_view kPackGroup =
    "pack:bafkr4iaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa";

pb::NodeRecord node(uint8_t uuid, std::string name) {
  return {.uuid = filled_uuid(uuid).to_bytes(),
          .labels = {graph::labels::kEntity},
          .name = std::move(name),
          .group_id = std::string(kPackGroup),
          .acl_tag = AclTag{AclTag::Kind::kPackScope, kScope}.to_bytes()};
}

pb::EffectsBatch batch(pb::WriteOrigin origin, std::vector<pb::Effect> effects) {
  return {.shard_id = kTestShard,
          .request_id = Bytes(16, static_cast<char>(origin)),
          .created_at_us = 7,
          .effects = std::move(effects),
          .write_origin = origin};
}

TEST(StateMachine, APackIsInstalledKeptFromOrdinaryWritersAndRemovedWhole) {
  const storage::TestStore store;
  const TempDir raft_dir;
  const auto embedded = must(EmbeddedRaftNode::open_single_voter(
      store.shared(), raft_dir.path(), kTestShard, std::make_shared<graph::StateMachine>()));
  const raft::RaftNode& group = *embedded->group();

  const pb::EdgeRecord edge{.edge_uuid = filled_uuid(3).to_bytes(),
                            .etype = graph::etypes::kRelatesTo,
                            .src = filled_uuid(1).to_bytes(),
                            .dst = filled_uuid(2).to_bytes(),
                            .fact = "Ada knows Bob",
                            .group_id = std::string(kPackGroup),
                            .acl_tag = node(1, "").acl_tag};
  const pb::EffectsBatch install =
      batch(pb::WriteOrigin::kPackInstall,
            {pb::Effect::put_node(node(1, "Ada")), pb::Effect::put_node(node(2, "Bob")),
             pb::Effect::put_edge(edge)});
  const auto installed = apply(group, install);
  ASSERT_OK(installed);
  EXPECT_EQ(installed->effects_applied, 3);
  EXPECT_EQ(must(graph::read_pack_scope_counts(*store, kTestShard, kScope)),
            (graph::PackScopeCounts{2, 1}));

  pb::NodeRecord renamed = node(1, "Eve");
  renamed.acl_tag = AclTag::group_for("g").to_bytes();
  EXPECT_EQ(error_text(apply(group, {.shard_id = kTestShard,
                                     .effects = {pb::Effect::put_node(std::move(renamed))}})),
            "committed effects batch rejected: immutable Pack record");

  const pb::EffectsBatch cleanup = batch(
      pb::WriteOrigin::kPackCleanup, {pb::Effect::wipe_data({.category = pb::WipeCategory::kGraph,
                                                             .group_id = std::string(kPackGroup),
                                                             .pack_scope_id = kScope})});
  const auto removed = apply(group, cleanup);
  ASSERT_OK(removed);
  EXPECT_EQ(must(graph::read_pack_scope_counts(*store, kTestShard, kScope)),
            graph::PackScopeCounts());
  EXPECT_TRUE(must(graph::pack_scope_inventory_is_empty(*store, kTestShard, kScope)));
  for (const auto& [row, value] : storage::shard_rows(store, kTestShard)) {
    EXPECT_FALSE(row.first == storage::Cf::kGNode || row.first == storage::Cf::kGEdge);
  }

  const auto repeated = apply(group, cleanup);
  ASSERT_OK(repeated);
  EXPECT_EQ(*repeated, *removed);
  EXPECT_GT(group.applied(), removed->applied_index);
}

}  // namespace
}  // namespace kelbrant::exec
