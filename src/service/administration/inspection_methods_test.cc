#include "base/clock.h"
#include "cluster/testing/test_cluster.h"
#include "dream/jobs.h"
#include "enrich/memory_ops.h"
#include "meta/initial_placement.h"
#include "meta/routing.h"
#include "service/testing/test_node.h"
#include "storage/testing/samples.h"
#include "storage/uuid.h"
#include "wire/pb/admin_inspect.h"

namespace kelbrant::service {
namespace {

using pb::AdminInspectService;
using pb::MemoryOpKind;
using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::SizeIs;

class InspectionMethods : public testing::Test {
 protected:
  std::string add(const std::string& group, const std::string& text) const {
    return must(node.call(pb::MemoryService::kAddEpisode,
                          {.group_id = group, .session_id = "s", .content = text}))
        .episode_uuid;
  }

  template <typename Request, typename Reply>
  std::string refusal(wire::Method<Request, Reply, wire::Streaming::kNone> method,
                      const std::type_identity_t<Request>& request) const {
    return node.call(method, request).error().message();
  }

  const TempDir dir;
  const std::shared_ptr<enrich::MemoryOpRegistry> operations =
      std::make_shared<enrich::MemoryOpRegistry>();
  // It knows of a shard that only node 7 has.
  const TestNode node{dir.path(),
                      {.routing = std::make_shared<meta::RoutingCache>(
                           pb::RoutingTable{.shards = {{.shard_id = 9, .leader_hint = 7}},
                                            .nodes = {{.node_id = 7, .addr = "http://h:7"}}}),
                       .memory_ops = operations}};
};

TEST_F(InspectionMethods, CountWhatIsStored) {
  uint64_t next = 1;
  for (const auto& [group, name] :
       {std::pair("b", "the cats run"), {"a", "a cat"}, {"a", "cats"}}) {
    must(node.cypher(
        "CREATE (:Entity {uuid: $u, group_id: $g, name: $n})",
        {{"u", storage::uuid_text(storage::numbered_uuid(next++))}, {"g", group}, {"n", name}}));
  }
  add("a", "hello");
  const auto groups = must(node.call(AdminInspectService::kListGroups, {})).groups;
  EXPECT_THAT(groups, ElementsAre(Field(&pb::GroupSummary::group_id, "a"),
                                  Field(&pb::GroupSummary::group_id, "b")));

  // What a group has lost is not counted.
  must(node.cypher("CREATE (n {uuid: $u, group_id: 'a'}); MATCH (n {uuid: $u}) DELETE n",
                   {{"u", storage::uuid_text(storage::numbered_uuid(next))}}));
  for (const auto state : {pb::DreamState::kRunning, pb::DreamState::kDone}) {
    must(node.engine().commit(
        exec::CommitMode::kForeground,
        {.effects = {
             dream::put_job({.job_uuid = storage::random_uuid().to_bytes(), .state = state})}}));
  }
  const auto stats = must(node.call(AdminInspectService::kGetGroupStats, {.group_id = "a"}));
  EXPECT_EQ(stats.element_count, 2);
  EXPECT_EQ(stats.dream_queue_depth, 1);
  EXPECT_EQ(stats.enrich_queue_depth, 1);
  EXPECT_EQ(stats.shard_id, node.engine().shard());

  EXPECT_EQ(must(node.call(AdminInspectService::kGetMemoryOverview, {})),
            (pb::MemoryOverview{.turns = 1, .waiting = 1}));

  const auto overview = must(node.call(AdminInspectService::kGetStoreOverview, {}));
  EXPECT_EQ(overview.groups, groups);
  EXPECT_THAT(overview.cf_counts, testing::Contains(pb::CfCount{.cf = "g_node", .rows = 3}));
  EXPECT_THAT(overview.shards, ElementsAre(node.engine().shard()));

  const auto postings =
      must(node.call(AdminInspectService::kInspectPostings, {.term = " The Cats "}));
  EXPECT_EQ(postings.input, " The Cats ");
  EXPECT_THAT(postings.tokenized_terms, ElementsAre("cat"));
  EXPECT_THAT(postings.postings,
              ElementsAre(AllOf(Field(&pb::PostingListEntry::field_name, "node_name_and_summary"),
                                Field(&pb::PostingListEntry::doc_frequency, 3),
                                Field(&pb::PostingListEntry::corpus_doc_count, 3),
                                Field(&pb::PostingListEntry::entries, SizeIs(3)))));
  EXPECT_THAT(must(node.call(AdminInspectService::kInspectPostings, {.term = "the"})).postings,
              IsEmpty());
}

TEST_F(InspectionMethods, ListEachCheckpointOnce) {
  std::vector<std::string> added;
  for (int i = 0; i < 5; ++i) added.push_back(add(i == 2 ? "other" : "g", "text"));
  added.erase(added.begin() + 2);
  pb::ListEnrichmentCheckpointsRequest request{
      .group_id = "g", .shard_id = node.engine().shard(), .page_size = 2};
  std::vector<std::string> listed;
  do {
    const auto page = must(node.call(AdminInspectService::kListEnrichmentCheckpoints, request));
    EXPECT_THAT(page.checkpoints, SizeIs(2));
    EXPECT_GT(page.applied_index, 0);
    for (const pb::EnrichmentCheckpointInfo& checkpoint : page.checkpoints) {
      listed.push_back(storage::uuid_text(*graph::Uuid16::from_bytes(checkpoint.episode_uuid)));
    }
    request.page_token = page.next_page_token;
  } while (!request.page_token.empty());
  EXPECT_THAT(listed, testing::UnorderedElementsAreArray(added));
}

TEST_F(InspectionMethods, ShowTheWorkUnderWay) {
  const int64_t now_us = Clock::system().now_us();
  const auto begin = [&](int id, const char* group, int32_t state, int64_t age_us) {
    operations->begin({.op_id = graph::Uuid16{.bytes = {static_cast<uint8_t>(id)}},
                       .kind = MemoryOpKind::kEnrich,
                       .group_id = group,
                       .state = state},
                      now_us - age_us);
  };
  begin(1, "a", 4, 100);
  begin(2, "a", 4, 200);
  begin(3, "b", 12, 300);
  operations->block(graph::Uuid16{.bytes = {1}}, enrich::blocked_on_proposal(7));

  const auto ask = [&](const pb::GetMemoryOpsRequest& request) {
    return must(node.call(AdminInspectService::kGetMemoryOps, request));
  };
  const auto all = ask({});
  EXPECT_THAT(all.ops, SizeIs(3));
  ASSERT_THAT(all.state_counts, SizeIs(2));
  EXPECT_EQ(all.state_counts[0].state_label, "ENRICH_STATE_FACTS_EXTRACTED");
  EXPECT_EQ(all.state_counts[0].count, 2);
  EXPECT_EQ(all.state_counts[0].oldest_op_id[0], 2);
  EXPECT_GE(all.state_counts[0].oldest_age_us, 200);
  EXPECT_EQ(all.state_counts[1].state_label, "12");
  EXPECT_THAT(ask({.group_id = "a"}).ops, SizeIs(2));
  EXPECT_THAT(ask({.kind = MemoryOpKind::kDream}).ops, IsEmpty());
  const auto blocked = ask({.only_blocked = true});
  ASSERT_THAT(blocked.ops, SizeIs(1));
  EXPECT_EQ(blocked.ops[0].blocked_on, enrich::blocked_on_proposal(7));
  EXPECT_EQ(blocked.state_counts.size(), all.state_counts.size());

  for (const uint32_t shard : {2, 3}) operations->pipelines.set(shard, {.shard_id = shard});
  const auto pipelines = [&](const pb::GetPipelineStatusRequest& request) {
    return must(node.call(AdminInspectService::kGetPipelineStatus, request)).shards.size();
  };
  EXPECT_EQ(pipelines({.shard_id = 3}), 1);
  EXPECT_EQ(pipelines({.shard_id = 3, .all_shards = true}), 2);
  EXPECT_EQ(pipelines({}), 2);

  // A damaged queue of turns hides nothing else.
  const exec::Engine& engine = node.engine();
  rivize::Txn txn = engine.store().begin();
  must(txn.put(engine.store()[storage::Cf::kEnrichPending],
               storage::Key::of(engine.shard(), ByteView("damaged")), {}));
  must(txn.commit());
  const auto damaged = ask({});
  ASSERT_THAT(damaged.ops, SizeIs(4));
  EXPECT_THAT(damaged.ops[3].error, testing::HasSubstr("enrich_pending key shape"));
}

TEST_F(InspectionMethods, SayWhatIsWrongWithARequest) {
  using Service = AdminInspectService;
  EXPECT_EQ(refusal(Service::kGetGroupStats, {}), "INVALID_ARGUMENT: group_id must not be empty");
  EXPECT_EQ(refusal(Service::kInspectPostings, {.term = " \t"}),
            "INVALID_ARGUMENT: term must not be empty");
  EXPECT_EQ(refusal(Service::kInspectPostings, {.term = "t", .field = "name"}),
            "INVALID_ARGUMENT: unknown fulltext field name (expected one of: episode_content, "
            "node_name_and_summary, community_name, edge_name_and_fact, review_content)");
  EXPECT_EQ(refusal(Service::kGetMemoryOpTrace, {.op_id = Bytes(15, 'x')}),
            "INVALID_ARGUMENT: op_id must be 16 bytes");
  EXPECT_EQ(refusal(Service::kListEnrichmentCheckpoints, {.group_id = " ", .page_token = "t"}),
            "INVALID_ARGUMENT: group_id must not be empty");
  EXPECT_EQ(
      refusal(Service::kListEnrichmentCheckpoints, {.group_id = "g", .page_token = Bytes(17, 'x')}),
      "INVALID_ARGUMENT: page_token must be empty or 16 bytes");

  const auto elsewhere =
      node.call(Service::kListEnrichmentCheckpoints, {.group_id = "g", .shard_id = 9});
  EXPECT_EQ(elsewhere.error().message(),
            "FAILED_PRECONDITION: shard 9 is not hosted by this node; leader is node 7 at "
            "http://h:7");
  const auto details = must(wire::decode<pb::RoutingError>(elsewhere.error().details));
  EXPECT_EQ(details.detail.not_leader()->leader_node, 7);
}

TEST(GroupStats, AreNeverThoseOfAnotherShard) {
  const TempDir dir;
  const uint32_t elsewhere = 9;
  const TestNode node(dir.path(),
                      {.routing = std::make_shared<meta::RoutingCache>(
                           meta::seed_multishard_routing_table({{}}, std::span(&elsewhere, 1)))});
  EXPECT_THAT(error_text(node.call(AdminInspectService::kGetGroupStats, {.group_id = "g"})),
              testing::HasSubstr("FAILED_PRECONDITION: shard 9 is not hosted by this node"));
}

TEST(ClusterStatus, NamesNoLeaderOfAReplicaThatHasStopped) {
  const cluster::TestCluster cluster(3, 1);
  const raft::NodeId leader = cluster.leader(1);
  const std::shared_ptr<raft::ShardHost> host = cluster[(leader + 1) % 3].host;
  const TempDir dir;
  const TestNode node(dir.path(), {.routing = std::make_shared<meta::RoutingCache>(pb::RoutingTable{
                                       .shards = {{.shard_id = 1, .leader_hint = leader}}}),
                                   .host = host});
  const auto shown = [&] {
    return must(node.call(AdminInspectService::kGetClusterStatus, {})).shards.at(0).current_leader;
  };
  EXPECT_TRUE(eventually([&] { return shown() == cluster.leader(1); }));
  host->get(1)->inbox().post(raft::msg::Stop{});
  EXPECT_TRUE(eventually([&] { return !shown(); }));
}

}  // namespace
}  // namespace kelbrant::service
