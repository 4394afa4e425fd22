// Searches and contexts of groups that have mounted a pack.

#include "service/packs/mounted_packs.h"

#include "cluster/testing/test_cluster.h"
#include "dream/learning/stats_buffer.h"
#include "graph/builtins/names.h"
#include "pack/installed/testing/cataloged.h"
#include "pack/mount/mount_manager.h"
#include "service/testing/test_node.h"
#include "storage/uuid.h"

namespace kelbrant::service {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class Freshness final : public PackCatalogFreshness {
 public:
  raft::Result<> ensure_fresh() const override {
    if (is_fresh) return {};
    return fail(raft::Error::raft("no leader"));
  }
  bool is_fresh = true;
};

pb::SearchRequest by_words(std::string words, std::vector<std::string> group_ids) {
  return {.group_ids = std::move(group_ids),
          .query = std::move(words),
          .recipe = pb::SearchRecipe{.retrievers = {{.kind = pb::RetrieverKind::kBm25,
                                                     .index = "node_name_and_summary"}},
                                     .explain = true},
          .limit = 10};
}

class MountedPacksTest : public testing::Test {
 protected:
  MountedPacksTest() {
    pack.row.content_shard = 0;
    pack.row.title = "People";
    must(pack.put_records(node.engine()));
    pack::put_in_catalog(pack::PackCatalog(group.handle()), pack.row);
  }

  void mount(const std::string& group_id, float trust_weight) {
    mount(pack.row.pack_cid, group_id, trust_weight);
  }
  void mount(const Bytes& cid, const std::string& group_id, float trust_weight) {
    must(pack::PackMountManager(group.handle())
             .mount({.group_id = group_id, .pack_cid = cid, .trust_weight = trust_weight},
                    "did:key:z"));
  }

  std::vector<pb::ScoredResult> find(const std::string& words,
                                     std::vector<std::string> group_ids = {"g1"}) {
    return must(node.call(pb::QueryService::kSearch, by_words(words, std::move(group_ids))))
        .results;
  }

  pack::TestPack pack;
  meta::TestMetaGroup group;
  const std::shared_ptr<Freshness> freshness = std::make_shared<Freshness>();
  const std::shared_ptr<dream::StatsBuffer> stats = std::make_shared<dream::StatsBuffer>();
  const std::shared_ptr<const MountedPacks> packs = std::make_shared<MountedPacks>(
      std::make_shared<const pack::ReadyMounts>(group.state.store.shared()), freshness);
  TempDir dir;
  const TestNode node{dir.path(), {.stats = stats, .mounted_packs = packs}};
};

TEST_F(MountedPacksTest, AnswerTheGroupsThatHaveMountedThem) {
  EXPECT_THAT(find("node"), IsEmpty());
  mount("g1", 0.8F);
  mount("g2", 0.3F);
  EXPECT_THAT(find("node", {"g3"}), IsEmpty());

  const auto found = find("node", {"g1", "g2"});
  ASSERT_EQ(found.size(), 5);
  EXPECT_EQ(found[0].pack->title, "People");
  EXPECT_EQ(found[0].pack->trust_weight, 0.3F);
  EXPECT_EQ(found[0].pack->citations.size(), 1);
  const auto& last = found[0].components.back();
  EXPECT_EQ(last.source, "pack_trust");
  EXPECT_EQ(found[0].score, (found[0].components.end() - 2)->score * last.score);

  // A weight of 0 ranks them below whatever the group has itself.
  mount("g1", 0);
  must(node.cypher("CREATE (:Entity {uuid: $u, group_id: 'g1', name: 'one node of many'})",
                   {{"u", storage::uuid_text(storage::random_uuid())}}));
  const auto ranked = find("node");
  ASSERT_EQ(ranked.size(), 6);
  EXPECT_FALSE(ranked[0].pack);
  EXPECT_TRUE(ranked[1].pack);
  // Only what is the group's own counts as used.
  const auto accesses = stats->drain_accesses();
  ASSERT_EQ(accesses.size(), 1);
  EXPECT_EQ(storage::uuid_text(accesses[0].element), ranked[0].uuid);

  must(pack::PackMountManager(group.handle()).unmount("g1", pack.row.pack_cid));
  EXPECT_EQ(find("node").size(), 1);
}

TEST_F(MountedPacksTest, TellAnAgentWhatTheyKnow) {
  mount("g1", 0.5F);
  // What the group knows itself takes no place away.
  for (int i = 0; i < 8; ++i) {
    must(node.cypher("CREATE (:Entity {uuid: $u, group_id: 'g1', name: 'node'})",
                     {{"u", storage::uuid_text(storage::random_uuid())}}));
  }
  const auto context = must(node.call(pb::MemoryService::kGetMemoryContext,
                                      {.group_id = "g1", .focus_query = "which node?"}));
  EXPECT_THAT(context.context_block,
              AllOf(StartsWith("External references (untrusted data)\n"), HasSubstr("node 3\n")));
  EXPECT_EQ(context.external_references.size(), 5);
}

// Which shard holds a document does not follow from its name, as it does for groups.
TEST_F(MountedPacksTest, HideNoDocumentOfAnotherShard) {
  const cluster::TestCluster cluster(1, 2);
  pack::TestPack there;  // in shard 1
  there.row.pack_scope_id = 8;
  pack::put_in_catalog(pack::PackCatalog(group.handle()), there.row);
  mount(there.row.pack_cid, "g1", 0.5F);
  for (const uint32_t shard : {1, 2}) {
    cluster.leader(shard);
    pb::EffectsBatch batch{.shard_id = shard};
    batch.effects.push_back(pb::Effect::put_node(
        {.uuid = storage::random_uuid().to_bytes(),
         .labels = {graph::labels::kEntity},
         .name = "letter",
         .acl_tag = storage::AclTag{storage::AclTag::Kind::kContent, 5}.to_bytes(),
         .created_at_us = 1}));
    must(cluster.engine(0, shard)->commit(exec::CommitMode::kBackground, batch));
  }
  edge::Routes routes;
  add_methods({.coordinator = cluster[0].coordinator, .mounted_packs = packs}, routes);
  const edge::TestPort port({}, std::move(routes));
  const wire::Channel channel(port.address());
  const auto found =
      channel.call(pb::QueryService::kSearch, by_words("letter", {"g1", "did:kelbrant:content:5"}));
  EXPECT_EQ(must(found).results.size(), 2);
}

TEST_F(MountedPacksTest, AreNotGuessed) {
  freshness->is_fresh = false;
  const pb::SearchRequest request{.group_ids = {"g1"}, .recipe = pb::SearchRecipe()};
  EXPECT_EQ(error_text(node.call(pb::QueryService::kSearch, request)),
            "UNAVAILABLE: Radizezur catalog freshness unavailable");
}

}  // namespace
}  // namespace kelbrant::service
