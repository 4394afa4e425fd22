#include <atomic>
#include <utility>
#include <vector>

#include "base/threads/mutex.h"
#include "cluster/group_proposer.h"
#include "meta/routing.h"
#include "service/testing/test_node.h"
#include "storage/uuid.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using pb::AdminService;
using pb::WipeCategory;
using Counts = wire::Map<std::string, uint64_t>;
using testing::IsEmpty;
using testing::SizeIs;

class WipeMethodsTest : public NodeTest {
 protected:
  void add(const std::string& group) {
    must(node.call(pb::MemoryService::kAddEpisode,
                   {.group_id = group, .session_id = "s", .content = "I am Ada."}));
    const auto uuid = [] { return storage::uuid_text(storage::random_uuid()); };
    must(
        node.cypher("CREATE (:Entity {uuid: $a, group_id: $g, name: 'Ada'})"
                    "-[:KNOWS {uuid: $e, group_id: $g}]->"
                    "(:Entity {uuid: $b, group_id: $g, name: 'Bob'})",
                    {{"g", group}, {"a", uuid()}, {"b", uuid()}, {"e", uuid()}}));
  }

  // Turns, names and search hits.
  std::vector<size_t> traces(const std::string& group) {
    const pb::SearchRecipe words{
        .retrievers = {{.kind = pb::RetrieverKind::kBm25, .index = "node_name_and_summary"}}};
    return {must(node.call(pb::MemoryService::kGetSessionBuffer,
                           {.group_id = group, .session_id = "s"}))
                .items.size(),
            must(node.cypher("MATCH (n {group_id: $g}) RETURN n.name", {{"g", group}})).size(),
            must(node.call(pb::QueryService::kSearch,
                           {.group_ids = {group}, .query = "Ada", .recipe = words}))
                .results.size()};
  }
};

TEST_F(WipeMethodsTest, NothingGoesWithoutAClearOrder) {
  const auto wipe = [&](int category, std::string group, bool confirm) {
    return error_text(
        node.call(AdminService::kWipeData, {.category = static_cast<WipeCategory>(category),
                                            .group_id = std::move(group),
                                            .confirm = confirm}));
  };
  add("a");
  EXPECT_EQ(
      error_text(node.call(AdminService::kWipeNamespace, {.group_id = "a"})),
      "INVALID_ARGUMENT: WipeNamespace is destructive and irreversible; set confirm = true to "
      "proceed");
  EXPECT_EQ(wipe(9, "a", false),
            "INVALID_ARGUMENT: WipeData is destructive and irreversible; set confirm = true to "
            "proceed");
  for (const int category : {-1, 0, 6}) {
    EXPECT_EQ(wipe(category, "a", true),
              "INVALID_ARGUMENT: WipeData requires a known category (graph, enrichment, dreams, "
              "vectors, or postings)");
  }
  EXPECT_THAT(wipe(5, "a", true), testing::HasSubstr("the postings category is whole-store only"));
  EXPECT_EQ(traces("a"), (std::vector<size_t>{1, 2, 1}));
}

TEST_F(WipeMethodsTest, AGroupGoesWithItsTurnsAndTheOthersStay) {
  for (const bool after_enrichment : {false, true}) {
    add("a");
    if (!after_enrichment) add("b");
    if (after_enrichment) {
      const auto reply = must(
          node.call(AdminService::kWipeData,
                    {.category = WipeCategory::kEnrichment, .group_id = "a", .confirm = true}));
      EXPECT_EQ(reply.deleted_counts, Counts({{"enrichment", 1}}));
      EXPECT_EQ(reply.category, WipeCategory::kEnrichment);
      EXPECT_EQ(traces("a"), (std::vector<size_t>{1, 2, 1}));
    }
    const auto reply =
        must(node.call(AdminService::kWipeNamespace, {.group_id = "a", .confirm = true}));
    EXPECT_EQ(reply.shards_wiped, 1u);
    EXPECT_EQ(reply.deleted_counts, Counts({{"g_node", 2},
                                            {"g_edge", 1},
                                            {"v_vec", 0},
                                            {"enrichment", after_enrichment ? 0 : 1},
                                            {"trig_subs", 0},
                                            {"dream_jobs", 0}}));
    EXPECT_EQ(traces("a"), (std::vector<size_t>{0, 0, 0}));
    EXPECT_EQ(traces("b"), (std::vector<size_t>{1, 2, 1}));
  }
  must(node.call(AdminService::kWipeNamespace, {.confirm = true}));
  EXPECT_EQ(traces("b"), (std::vector<size_t>{0, 0, 0}));
}

// A leader that is being elected, and then takes everything.
class LateLeader final : public cluster::GroupProposer {
 public:
  Result<graph::ApplyReply> propose_to_group(uint32_t shard,
                                             const pb::EffectsBatch& batch) override {
    if (++attempts == 1) return fail(raft::Error(raft::Error::Kind::kNotLeader));
    EXPECT_EQ(batch.shard_id, shard);
    const MutexLock lock(mutex_);
    wiped_.push_back(shard);
    return graph::ApplyReply();
  }

  // The shards that were wiped since the last call.
  std::vector<uint32_t> wiped() {
    const MutexLock lock(mutex_);
    return std::exchange(wiped_, {});
  }

  std::atomic<int> attempts = 0;

 private:
  Mutex mutex_;
  std::vector<uint32_t> wiped_ GUARDED_BY(mutex_);
};

TEST(WipeMethods, ReachTheLeadersOfAllOwnerShards) {
  using Kind = pb::ShardKind;
  const TempDir dir;
  const auto leaders = std::make_shared<LateLeader>();
  const auto routing = std::make_shared<meta::RoutingCache>(
      pb::RoutingTable{.owner_slots = pb::SlotMap{.shards = std::vector<uint32_t>(4096, 1)},
                       .content_slots = pb::SlotMap(),
                       .shards = {{.shard_id = 3, .kind = Kind::kOwner},
                                  {.shard_id = 4, .kind = Kind::kContent},
                                  {.shard_id = 1, .kind = Kind::kOwner}}});
  const TestNode node(dir.path(), {.routing = routing, .group_proposer = leaders});
  const auto reply = must(node.call(AdminService::kWipeNamespace, {.confirm = true}));
  EXPECT_EQ(reply.shards_wiped, 2u);
  EXPECT_THAT(reply.deleted_counts, IsEmpty());  // this node hosts neither
  EXPECT_THAT(leaders->wiped(), testing::ElementsAre(3, 1));
  EXPECT_EQ(leaders->attempts, 3);

  // Some of a group may lie on any of them. Its own comes first.
  must(node.call(AdminService::kWipeNamespace, {.group_id = "a", .confirm = true}));
  EXPECT_THAT(leaders->wiped(), testing::ElementsAre(1, 3));
}

TEST(WipeMethods, PassOverOnlyShardsWithoutAnythingOfTheGroup) {
  const TempDir dir;
  const auto leaders = std::make_shared<LateLeader>();
  uint32_t here = 0;
  {
    const TestNode node(dir.path());
    here = node.engine().shard();
    must(
        node.cypher("CREATE (:Entity {uuid: $a, group_id: 'team'})"
                    "-[:KNOWS {uuid: $e, group_id: 'ada'}]->"
                    "(:Entity {uuid: $b, group_id: 'team'})",
                    {{"a", storage::uuid_text(storage::random_uuid())},
                     {"b", storage::uuid_text(storage::random_uuid())},
                     {"e", storage::uuid_text(storage::random_uuid())}}));
  }
  const uint32_t other = here + 1;
  const auto routing = std::make_shared<meta::RoutingCache>(
      pb::RoutingTable{.owner_slots = pb::SlotMap{.shards = std::vector<uint32_t>(4096, other)},
                       .content_slots = pb::SlotMap(),
                       .shards = {{.shard_id = here, .kind = pb::ShardKind::kOwner},
                                  {.shard_id = other, .kind = pb::ShardKind::kOwner}}});
  const TestNode node(dir.path(), {.routing = routing, .group_proposer = leaders});
  must(node.call(AdminService::kWipeNamespace, {.group_id = "ada", .confirm = true}));
  EXPECT_THAT(leaders->wiped(), testing::ElementsAre(other, here));
  must(node.call(AdminService::kWipeNamespace, {.group_id = "bob", .confirm = true}));
  EXPECT_THAT(leaders->wiped(), testing::ElementsAre(other));
}

}  // namespace
}  // namespace kelbrant::service
