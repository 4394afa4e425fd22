#include <algorithm>
#include <chrono>

#include "base/testing/manual_clock.h"
#include "base/text/hex.h"
#include "cluster/testing/test_cluster.h"
#include "exec/outcome.h"
#include "exec/wipe.h"
#include "graph/names.h"
#include "graph/records.h"
#include "pack/fork/forker.h"
#include "pack/format/testing/packs.h"
#include "pack/installed/peer_service.h"
#include "pack/installed/testing/cataloged.h"
#include "pack/mount/mount_manager.h"
#include "pack/stamps.h"
#include "raft/net/testing/fixed_keyring.h"
#include "storage/uuid.h"

namespace kelbrant::pack {
namespace {

using storage::Uuid16;
using testing::UnorderedElementsAre;

constexpr uint32_t kGroupShard = 1;
constexpr uint32_t kPackShard = 2;

// Two nodes with two shards. The group's memory lies in the first, a pack in the second.
class ForkTest : public testing::Test {
 protected:
  void SetUp() override {
    pack_.row.content_shard = kPackShard;
    pack_.row.author_dids = {"did:key:author"};
    pack_.row.semantic_version = "1.2.3";
    for (raft::NodeId node = 0; node < 2; ++node) {
      cluster_[node].host->install_internal_rpc_keyring(std::make_shared<raft::FixedKeyring>());
    }
    ASSERT_TRUE(eventually([&] {
      return pack_.put_records(*cluster_.engine(cluster_.leader(kPackShard), kPackShard))
          .has_value();
    }));
    pack_.row = put_in_catalog(PackCatalog(meta_.handle()), pack_.row);
    must(PackMountManager(meta_.handle())
             .mount({.group_id = group_, .pack_cid = pack_.row.pack_cid}, "did:key:z"));
  }

  edge::Result<pb::ForkPackResponse> fork(const pb::ForkPackRequest& request,
                                          bool allows_unmounted = false) {
    const cluster::ClusterTestNode& node = cluster_[cluster_.leader(kGroupShard)];
    return PackForker({.coordinator = node.coordinator,
                       .meta = meta_.handle(),
                       .mounts = std::make_shared<const ReadyMounts>(meta_.state.store.shared()),
                       .host = node.host},
                      clock_)
        .fork(request, allows_unmounted);
  }
  pb::ForkPackRequest whole(std::string operation_id) const {
    pb::ForkPackRequest request{.pack_cid = pack_.row.pack_cid,
                                .group_id = group_,
                                .operation_id = std::move(operation_id)};
    request.selection.set_all(true);
    return request;
  }
  pb::ForkPackRequest part(std::string operation_id, std::vector<Bytes> local_ids) const {
    pb::ForkPackRequest request = whole(std::move(operation_id));
    request.selection.set_local_ids({.local_ids = std::move(local_ids)});
    return request;
  }

  Uuid16 copy_of(const Bytes& local_id) const {
    return {.bytes = forked_uuid(group_, pack_.row.pack_cid, local_id)};
  }
  std::optional<pb::NodeRecord> node_at(const Bytes& local_id) {
    const auto shard = engine(kGroupShard);
    rivize::Txn txn = shard->store().begin();
    return must(graph::get_node({txn, shard->store(), kGroupShard}, copy_of(local_id)));
  }

  std::shared_ptr<exec::Engine> engine(uint32_t shard) {
    return cluster_.engine(cluster_.leader(shard), shard);
  }

  const cluster::TestCluster cluster_{
      2, 2, 2, [](const cluster::ClusterTestNode& node, edge::Routes& routes) {
        std::make_shared<PackPeerService>(node.host, node.coordinator)->add_to(routes);
      }};
  const std::string group_ = cluster_.group_on(kGroupShard);
  meta::TestMetaGroup meta_;
  ManualClock clock_;
  TestPack pack_{5, 3};
};

TEST_F(ForkTest, CopiesAnEdgeWithItsEnds) {
  const Bytes edge_id = id_of(10'001);
  const pb::ForkPackResponse reply = must(fork(part("op", {edge_id})));
  EXPECT_EQ(reply.records_forked, 3);
  EXPECT_THAT(reply.local_ids, UnorderedElementsAre(id_of(1), id_of(2), edge_id));
  EXPECT_TRUE(std::ranges::is_sorted(reply.local_ids));
  EXPECT_FALSE(node_at(id_of(0)));

  const pb::NodeRecord copy = node_at(id_of(1)).value();
  EXPECT_EQ(copy.name, "node 1");
  EXPECT_EQ(copy.group_id, group_);
  EXPECT_EQ(copy.acl_tag, storage::AclTag::group_for(group_).to_bytes());
  EXPECT_EQ(copy.created_at_us, clock_.now_us());
  const auto& stamps = copy.attributes;
  EXPECT_EQ(*stamps.at(stamps::kSourceVersion).kind.string_value(), "1.2.3");
  EXPECT_EQ(*stamps.at("origin_actor_id").kind.string_value(), "radizezur:did:key:author");
  EXPECT_EQ(stamps.at(stamps::kCitationIds).kind.list_value()->items.size(), 1);
  EXPECT_FALSE(stamps.contains(stamps::kPackCid));
  const auto edges =
      must(engine(kGroupShard)
               ->execute("MATCH (a {name: 'node 1'})-[r:KNOWS]->(b {name: 'node 2'}) "
                         "WHERE r.fact_history IS NULL RETURN r"));  // that is another memory's
  EXPECT_EQ(edges.rows.size(), 1);
}

TEST_F(ForkTest, FinishesWhatWasBegun) {
  const int64_t first = clock_.now_us();
  must(fork(part("op", {id_of(1)})));
  clock_.advance(std::chrono::hours(1));
  EXPECT_EQ(must(fork(whole("op"))).records_forked, 8);
  EXPECT_EQ(node_at(id_of(1))->created_at_us, first);
  EXPECT_EQ(node_at(id_of(2))->created_at_us, first);

  // Another fork finds all copies there, also those that were used meanwhile.
  must(engine(kGroupShard)
           ->execute("MATCH (n {name: 'node 1'}) SET n.salience = 0.2, n.success_count = 1"));
  must(engine(kGroupShard)
           ->commit(exec::CommitMode::kForeground,
                    {.shard_id = kGroupShard,
                     .effects = {pb::Effect::put_hebbian_weight(
                         {.edge_uuid = copy_of(id_of(10'001)).to_bytes()})}}));
  clock_.advance(std::chrono::hours(1));
  EXPECT_EQ(must(fork(whole("again"))).records_forked, 8);
  EXPECT_EQ(node_at(id_of(2))->created_at_us, first);
}

TEST_F(ForkTest, FinishesWhatTheGroupHasLearnedAboutMeanwhile) {
  must(fork(part("op", {id_of(10'001)})));
  must(engine(kGroupShard)
           ->execute("MATCH (n {name: 'node 1'})-[r:KNOWS]->() "
                     "SET n.summary = 'learned', n.aliases = ['one'], r.valid_at = 5"));
  must(engine(kGroupShard)
           ->commit(exec::CommitMode::kForeground,
                    {.shard_id = kGroupShard,
                     .effects = {pb::Effect::merge_entities(
                         {.group_id = group_,
                          .winner_uuid = copy_of(id_of(1)).to_bytes(),
                          .loser_uuids = {copy_of(id_of(2)).to_bytes()}})}}));
  clock_.advance(std::chrono::hours(1));
  EXPECT_EQ(must(fork(whole("op"))).records_forked, 8);
  EXPECT_EQ(node_at(id_of(1))->summary, "learned");
}

TEST_F(ForkTest, AnExpiredFactStaysExpired) {
  must(fork(whole("op")));
  const auto shard = engine(kGroupShard);
  const auto stored = [&] {
    rivize::Txn txn = shard->store().begin();
    return must(graph::get_edge({txn, shard->store(), kGroupShard}, copy_of(id_of(10'002))))
        .value();
  };
  pb::EdgeRecord copy = stored();
  EXPECT_EQ(copy.t_expired_us, 2);

  // Another fork finds it also after it has faded.
  copy.t_expired_us = 3;
  copy.attributes["degradation_tier"] = pb::PValue::int_value(5);
  must(shard->commit(exec::CommitMode::kForeground,
                     {.shard_id = kGroupShard, .effects = {pb::Effect::put_edge(copy)}}));
  EXPECT_OK(fork(whole("again")));
  EXPECT_EQ(stored(), copy);
}

TEST_F(ForkTest, BeginsAnewOnceTheGroupIsWiped) {
  must(fork(whole("op")));
  const pb::EffectsBatch wipe{.shard_id = kGroupShard,
                              .effects = {pb::Effect::wipe_group({.group_id = group_})}};
  must(exec::commit_wipe(*engine(kGroupShard), wipe));
  EXPECT_FALSE(node_at(id_of(1)));

  clock_.advance(std::chrono::hours(1));
  must(fork(whole("op")));
  EXPECT_EQ(node_at(id_of(1)).value().created_at_us, clock_.now_us());
}

TEST_F(ForkTest, NeverTouchesWhatTheGroupHasChanged) {
  must(fork(part("op", {id_of(1)})));
  must(engine(kGroupShard)->execute("MATCH (n {name: 'node 1'}) SET n.name = 'mine'"));
  const auto refused = fork(whole("again"));
  EXPECT_EQ(error_text(refused), "ALREADY_EXISTS: pack fork conflicts with workspace memory");
  const auto detail = must(wire::decode<pb::PackErrorDetail>(refused.error().details));
  EXPECT_EQ(detail.local_ids, std::vector{id_of(1)});
  EXPECT_EQ(node_at(id_of(1))->name, "mine");
  EXPECT_FALSE(node_at(id_of(2)));

  must(engine(kGroupShard)->execute("MATCH (n {name: 'mine'}) SET n.group_id = 'elsewhere'"));
  EXPECT_EQ(error_text(fork(whole("again"))), error_text(refused));
}

// The pack is compared outside the write gate, which a large one would block for long.
TEST_F(ForkTest, OthersWriteWhileItLooksAtThePack) {
  must(fork(part("op", {id_of(1)})));
  must(engine(kGroupShard)->execute("MATCH (n {name: 'node 1'}) SET n.name = 'mine'"));
  std::string refused;
  must(engine(kGroupShard)->commit(exec::CommitMode::kForeground, [&](exec::Batch&) {
    refused = error_text(fork(whole("again")));
    return kelbrant::Result<>();
  }));
  EXPECT_EQ(refused, "ALREADY_EXISTS: pack fork conflicts with workspace memory");
}

// Whoever knows the pack and the group's name can compute the ids of copies.
TEST_F(ForkTest, NobodyBlocksItByTakingTheIdsOfCopies) {
  const auto shard = engine(kGroupShard);
  for (const Bytes& local_id : {id_of(1), id_of(10'001)}) {
    must(
        shard->execute(fmt::format("CREATE (:Entity {{uuid: '{}', group_id: 'mallory', "
                                   "`{}`: '{}', `{}`: 1}})",
                                   storage::uuid_text(copy_of(local_id)), stamps::kSourceCid,
                                   to_hex(pack_.row.pack_cid), stamps::kForkedAt)));
  }
  EXPECT_EQ(must(fork(whole("op"))).records_forked, 8);
  EXPECT_EQ(node_at(id_of(1)).value().group_id, group_);
  EXPECT_FALSE(node_at(id_of(10'001)));
}

TEST_F(ForkTest, CopiesNothingIfItsNamesFindNoRoom) {
  const std::string endless(64 * graph::kMaxCallerId, 'x');
  must(engine(kGroupShard)
           ->commit(exec::CommitMode::kBackground,
                    {.request_id = "names", .interned = {{endless, 50'000}}}));
  EXPECT_EQ(fork(whole("op")).error().code, wire::StatusCode::kResourceExhausted);
  EXPECT_FALSE(node_at(id_of(1)));
}

TEST_F(ForkTest, ReadsAPackThatAnotherNodeLeads) {
  cluster_.make_leader(kGroupShard, 0);
  for (const raft::NodeId pack_leader : {0, 1}) {
    cluster_.make_leader(kPackShard, pack_leader);
    EXPECT_EQ(must(fork(whole(fmt::format("op {}", pack_leader)))).records_forked, 8);
  }
}

TEST_F(ForkTest, RefusesWhatIsNoSelectionOfTheMountedPack) {
  const std::string malformed = "INVALID_ARGUMENT: malformed Radizezur";
  const Bytes a = id_of(1), b = id_of(2);
  pb::ForkPackRequest none = whole("op");
  none.selection.set_all(false);
  EXPECT_EQ(error_text(fork(none)), malformed);
  for (const std::vector<Bytes>& ids :
       {std::vector<Bytes>(), {"short"}, {std::max(a, b), std::min(a, b)}, {a, a}}) {
    EXPECT_EQ(error_text(fork(part("op", ids))), malformed);
  }
  EXPECT_EQ(error_text(fork(whole(""))), malformed);
  EXPECT_EQ(error_text(fork(whole(std::string(257, 'x')))), malformed);
  EXPECT_EQ(error_text(fork(part("op", {Bytes(16, 'x')}))),
            "FAILED_PRECONDITION: pack dangling reference");

  must(PackMountManager(meta_.handle()).unmount(group_, pack_.row.pack_cid));
  EXPECT_EQ(error_text(fork(whole("op"))), "FAILED_PRECONDITION: pack is not ready");
  EXPECT_EQ(error_text(fork(whole("op"), true)), kNoError);
}

}  // namespace
}  // namespace kelbrant::pack
