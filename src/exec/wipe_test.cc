#include "exec/wipe.h"

#include "base/testing/test.h"
#include "graph/builtins.h"
#include "storage/testing/samples.h"

namespace kelbrant::exec {
namespace {

using graph::AclTag;
using graph::Cf;
using graph::Uuid16;
using storage::numbered_uuid;

class WipeTest : public testing::Test {
 protected:
  // A chain of nodes, in batches.
  void add_chain(const std::string& group, uint64_t first, uint64_t count) {
    const Bytes tag = AclTag::group_for(group).to_bytes();
    pb::EffectsBatch batch;
    for (uint64_t i = first; i < first + count; ++i) {
      const Bytes uuid = numbered_uuid(i).to_bytes();
      batch.effects.push_back(pb::Effect::put_node({.uuid = uuid,
                                                    .labels = {graph::labels::kEntity},
                                                    .name = "Ada",
                                                    .group_id = group,
                                                    .acl_tag = tag}));
      if (i > first) {
        batch.effects.push_back(
            pb::Effect::put_edge({.edge_uuid = numbered_uuid(i + 1'000'000).to_bytes(),
                                  .etype = graph::etypes::kRelatesTo,
                                  .src = numbered_uuid(i - 1).to_bytes(),
                                  .dst = uuid,
                                  .group_id = group,
                                  .acl_tag = tag}));
      }
      if (batch.effects.size() >= 2'000 || i + 1 == first + count) {
        must(engine->commit_prebuilt_background(batch));
        batch.effects.clear();
      }
    }
  }

  graph::Counts counts(std::string_view group) const {
    return must(graph::wipe_group_counts(engine->store(), 0, group));
  }

  void write_row(Cf family, const graph::Key& key, std::optional<Bytes> value) const {
    rivize::Txn txn = engine->store().begin();
    must(value ? txn.put(engine->store()[family], key, *value)
               : txn.remove(engine->store()[family], key));
    must(txn.commit());
  }

  const TempDir dir;
  const std::shared_ptr<Engine> engine = must(Engine::open(dir.path()));
};

TEST_F(WipeTest, TakesALargeGraphInPartsOrLeavesItWhole) {
  add_chain("gone", 0, 10'100);
  add_chain("kept", 500'000, 20);
  const graph::Counts gone = counts("gone"), kept = counts("kept");
  EXPECT_EQ(gone.at("g_node") + gone.at("g_edge"), 20'199u);
  const pb::Effect wipe = pb::Effect::wipe_group({.group_id = "gone"});

  const graph::Key installed = storage::keys::node_key(0, numbered_uuid(20'000));
  write_row(
      Cf::kGNode, installed,
      wire::encode(pb::NodeRecord{.uuid = numbered_uuid(20'000).to_bytes(),
                                  .group_id = "gone",
                                  .acl_tag = AclTag{AclTag::Kind::kPackScope, 7}.to_bytes()}));
  EXPECT_FALSE(commit_wipe(*engine, {.effects = {wipe}}));
  write_row(Cf::kGNode, installed, std::nullopt);
  EXPECT_EQ(counts("gone"), gone);

  const uint64_t before = engine->applier().current_index();
  EXPECT_EQ(must(wipe_bulk(*engine, wipe)), gone);
  EXPECT_GT(engine->applier().current_index(), before + 20);
  EXPECT_EQ(must(wipe_bulk(*engine, wipe)), std::nullopt);
  must(commit_wipe(*engine, {.effects = {wipe}}));
  for (const auto& [family, count] : counts("gone")) EXPECT_EQ(count, 0u) << family;
  EXPECT_EQ(counts("kept"), kept);
}

}  // namespace
}  // namespace kelbrant::exec
