#include "authz/proofs/proof_chain.h"
#include "meta/testing/test_meta_group.h"
#include "pack/installed/testing/cataloged.h"
#include "pack/mount/mount_manager.h"
#include "pack/mount/ready_mounts.h"
#include "service/packs/pack_service.h"
#include "service/testing/guard.h"

namespace kelbrant::service {
namespace {

using namespace std::string_literals;
using authz::Asking;
using authz::Cbor;
using authz::Grant;
using testing::EndsWith;
using testing::StartsWith;

Cid cid_of(char c) { return {Cid::Codec::kRaw, Cid::Hash::kBlake3, Bytes(32, c)}; }
Bytes pack_cid(char c) { return cid_of(c).to_bytes(); }

constexpr const char* kOutside = "PERMISSION_DENIED: Pack CID is outside caller authority";

struct Fresh final : PackCatalogFreshness {
  raft::Result<> ensure_fresh() const override {
    if (failure) return fail(raft::Error::raft(*failure));
    return {};
  }
  std::optional<std::string> failure;
};

class PackCatalogTest : public testing::Test {
 protected:
  PackCatalogTest() { must(guard.delegations->put({{stored(open), stored(pinned)}})); }

  // Of an agent, for its group.
  Caller as(const Bytes& grant, Cbor::Map arguments,
            std::string command = "/memory/pack/read") const {
    return caller(Asking{.by = kAgent,
                         .command = std::move(command),
                         .proofs = {grant},
                         .arguments = std::move(arguments)}
                      .sign());
  }
  Caller member() const { return as(open, Cbor::Map({{"group_id", Cbor("alpha")}})); }

  Guard guard;
  meta::TestMetaGroup group;
  const std::shared_ptr<Fresh> freshness = std::make_shared<Fresh>();
  const Bytes open = Grant{.from = kCustodian, .to = kAgent}.sign();
  const Bytes pinned = Grant{.from = kCustodian,
                             .to = kAgent,
                             .policy = {authz::pack_cid_eq(cid_of('x'))},
                             .nonce = {1}}
                           .sign();
  Collaborators collaborators{
      .packs = std::make_shared<const PackService>(nullptr, freshness),
      .meta = group.handle(),
      .delegations = guard.delegations,
      .ready_mounts = std::make_shared<const pack::ReadyMounts>(group.state.store.shared()),
      .gate = guard.gate};
  TempDir dir;
};

TEST_F(PackCatalogTest, ShowsAGroupWhatItHasMounted) {
  for (const char c : {'b', 'a', 'c'}) {
    pack::put_in_catalog(pack::PackCatalog(group.handle()),
                         {.pack_cid = pack_cid(c), .pack_scope_id = static_cast<uint64_t>(c)});
    must(pack::PackMountManager(group.handle())
             .mount({.group_id = "alpha", .pack_cid = pack_cid(c)}, "did:key:z"));
  }
  const TestNode node(dir.path(), collaborators);
  const auto list = [&](pb::ListPacksRequest request) {
    std::string found;
    const auto reply = must(node.call(pb::PackService::kListPacks, request, member()));
    for (const pb::InstalledPack& pack : reply.packs) found += pack.pack_cid.back();
    return std::pair(found, reply.next_page_token);
  };
  EXPECT_EQ(list({}), std::pair("abc"s, Bytes()));
  EXPECT_EQ(list({.limit = 3}), std::pair("abc"s, Bytes()));
  EXPECT_EQ(list({.limit = 2}), std::pair("ab"s, pack_cid('b')));
  EXPECT_EQ(list({.limit = 2, .page_token = pack_cid('b')}), std::pair("c"s, Bytes()));
  EXPECT_EQ(list({.page_token = pack_cid('z')}), std::pair(""s, Bytes()));

  const auto get = [&](const Bytes& cid, const Caller& caller) {
    return error_text(node.call(pb::PackService::kGetPack, {.pack_cid = cid}, caller));
  };
  EXPECT_EQ(get(pack_cid('c'), member()), kNoError);
  EXPECT_EQ(get(pack_cid('d'), member()), "FAILED_PRECONDITION: pack is not ready");
  EXPECT_EQ(get({}, member()), "INVALID_ARGUMENT: malformed Radizezur");
  EXPECT_EQ(get(pack_cid('c'), as(open, {})),
            "PERMISSION_DENIED: Pack read requires verified group authority: the invocation has no "
            "argument group_id");
  EXPECT_EQ(get(pack_cid('c'), as(open, Cbor::Map({{"group_id", Cbor("beta")}}))),
            "PERMISSION_DENIED: destination group is outside caller visibility");

  freshness->failure = "no leader";
  EXPECT_THAT(get(pack_cid('c'), member()),
              StartsWith("UNAVAILABLE: Radizezur catalog freshness could not be established: "));
}

TEST_F(PackCatalogTest, ShowsAPinnedPackInAnyState) {
  const pb::InstalledPack pack{.pack_cid = pack_cid('x'),
                               .pack_scope_id = 7,
                               .state = pb::PackState::kStaging,
                               .title = "T"};
  group.state.apply(pb::MetaCommand::reserve_pack_install(
      {.installed_pack = pack,
       .scope_binding = pb::PackScopeBinding{.pack_scope_id = 7, .pack_cid = pack_cid('x')}}));
  const TestNode node(dir.path(), collaborators);
  const Cbor::Map named({{"pack_cid", Cbor::ByteString{pack_cid('x')}}});
  EXPECT_EQ(
      must(node.call(pb::PackService::kGetPack, {.pack_cid = pack_cid('x')}, as(pinned, named))),
      pack);
  EXPECT_THAT(error_text(node.call(pb::PackService::kGetPack, {.pack_cid = pack_cid('x')},
                                   as(open, named))),
              EndsWith("the invocation has no argument group_id"));
}

TEST_F(PackCatalogTest, AnUpdateTakesRightsToBothPacks) {
  const TestNode node(dir.path(), collaborators);
  const Cbor x(Cbor::ByteString{pack_cid('x')}), y(Cbor::ByteString{pack_cid('y')});
  const Bytes both = Grant{.from = kCustodian,
                           .to = kAgent,
                           .policy = {authz::base_pack_cid_eq(cid_of('x')),
                                      authz::target_pack_cid_eq(cid_of('y'))},
                           .nonce = {2}}
                         .sign();
  must(guard.delegations->put({{stored(both)}}));
  const Caller of_x = as(pinned, Cbor::Map({{"pack_cid", x}}), "/memory/pack/mount");
  const Caller of_both =
      as(both, Cbor::Map({{"base_pack_cid", x}, {"target_pack_cid", y}}), "/memory/pack/mount");
  const auto update = [&](char from, char to, const Caller& caller) {
    const Bytes current = pack_cid(from), target = pack_cid(to);
    const auto confirmed = node.call(
        pb::PackService::kConfirmMountUpdate,
        {.group_id = "alpha", .current_pack_cid = current, .target_pack_cid = target}, caller);
    const auto prepared = node.call(
        pb::PackService::kPrepareMountUpdate,
        {.group_id = "alpha", .current_pack_cid = current, .target_pack_cid = target}, caller);
    EXPECT_EQ(error_text(confirmed), error_text(prepared));
    return error_text(prepared);
  };
  EXPECT_EQ(update('y', 'x', of_x), kOutside);
  EXPECT_EQ(update('x', 'y', of_x), kOutside);
  // This node has no mounts to update.
  EXPECT_EQ(update('x', 'y', of_both), "FAILED_PRECONDITION: pack is not ready");
}

// What the caller signs is its own account of the call, and may name another pack than the request.
TEST_F(PackCatalogTest, RightsThatArePinnedToAPackAreGoodForNoOther) {
  for (const char c : {'x', 'y'}) {
    pack::put_in_catalog(pack::PackCatalog(group.handle()),
                         {.pack_cid = pack_cid(c), .pack_scope_id = static_cast<uint64_t>(c)});
  }
  collaborators.pack_mounts = std::make_shared<const pack::PackMountManager>(group.handle());
  const TestNode node(dir.path(), collaborators);
  const auto mount = [&](const Bytes& grant, char c) {
    const Bytes signed_call =
        Asking{.by = kAgent,
               .command = "/memory/pack/mount",
               .proofs = {grant},
               .arguments = Cbor::Map({{"pack_cid", Cbor::ByteString{pack_cid('x')}}})}
            .sign();
    return error_text(node.call(pb::PackService::kMountPack,
                                {.group_id = "alpha", .pack_cid = pack_cid(c)},
                                caller(signed_call)));
  };
  EXPECT_EQ(mount(pinned, 'x'), kNoError);
  EXPECT_EQ(mount(pinned, 'y'), kOutside);
  EXPECT_EQ(mount(open, 'y'), kNoError);

  const Caller reader =
      as(pinned,
         Cbor::Map({{"group_id", Cbor("alpha")}, {"pack_cid", Cbor::ByteString{pack_cid('x')}}}));
  const auto packs = must(node.call(pb::PackService::kListPacks, {}, reader)).packs;
  EXPECT_THAT(packs,
              testing::ElementsAre(testing::Field(&pb::InstalledPack::pack_cid, pack_cid('x'))));
  const auto mounts =
      must(node.call(pb::PackService::kListMounts, {.group_id = "alpha"}, reader)).mounts;
  EXPECT_THAT(mounts,
              testing::ElementsAre(testing::Field(&pb::PackMount::pack_cid, pack_cid('x'))));

  wire::CallOptions options;
  options.metadata.push_back(
      as(pinned, Cbor::Map({{"pack_cid", Cbor::ByteString{pack_cid('x')}}}), "/memory/pack/export")
          .header);
  EXPECT_EQ(
      error_text(node.channel()
                     .read(pb::PackService::kExportPack, {.source_group_id = "alpha"}, options)
                     .next()),
      kOutside);

  // Another node may have changed the catalog.
  freshness->failure = "no leader";
  EXPECT_THAT(mount(pinned, 'x'), StartsWith("UNAVAILABLE: Radizezur catalog freshness"));
  EXPECT_THAT(error_text(node.call(pb::PackService::kListMounts, {.group_id = "alpha"}, reader)),
              StartsWith("UNAVAILABLE: Radizezur catalog freshness"));
}

TEST(PackService, OnlyTightensItsLimits) {
  PackServiceConfig config;
  config.limits.max_artifact_bytes = 1 << 30;
  config.limits.max_records = 0;
  config.max_chunk_bytes = 1 << 20;
  const PackService service(nullptr, nullptr, config);
  EXPECT_EQ(service.config().limits.max_artifact_bytes, 512 << 20);
  EXPECT_EQ(service.config().limits.max_records, 0);
  EXPECT_EQ(service.config().max_chunk_bytes, 65'536);
  EXPECT_EQ(error_text(service.ensure_catalog_fresh()),
            "UNAVAILABLE: Radizezur catalog freshness barrier is not configured");
}

}  // namespace
}  // namespace kelbrant::service
