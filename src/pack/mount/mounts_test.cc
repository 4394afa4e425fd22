#include <algorithm>
#include <atomic>
#include <limits>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include <fmt/core.h>

#include "meta/packs.h"
#include "pack/installed/testing/cataloged.h"
#include "pack/mount/mount_manager.h"
#include "pack/mount/ready_mounts.h"

namespace kelbrant::pack {
namespace {

using testing::HasSubstr;
using testing::Pair;
using testing::UnorderedElementsAre;

class MountsTest : public testing::Test {
 protected:
  pb::InstalledPack install(int number, pb::PackState state = pb::PackState::kReady) {
    return put_in_catalog(catalog,
                          {.pack_cid = fmt::format("{:036}", number),
                           .pack_scope_id = static_cast<uint64_t>(number),
                           .title = "T"},
                          state);
  }
  void mount(const std::string& group, const pb::InstalledPack& pack, float weight = 0.5F,
             bool allow_procedures = false) {
    must(manager.mount({.group_id = group,
                        .pack_cid = pack.pack_cid,
                        .trust_weight = weight,
                        .allow_procedures = allow_procedures},
                       "did:key:z"));
  }
  std::string refusal(pb::MountPackRequest request) {
    return error_text(manager.mount(request, "did:key:z"));
  }
  // How many packs can be used of those that the group has mounted.
  size_t usable(const std::string& group) { return must(ready.of_group(group))->size(); }

  meta::TestMetaGroup group;
  const PackCatalog catalog{group.handle()};
  const PackMountManager manager{group.handle()};
  const ReadyMounts ready{group.state.store.shared()};
};

TEST_F(MountsTest, TakeAReadyPackWithAWeight) {
  const pb::InstalledPack pack = install(1);
  const pb::MountPackRequest plain{.group_id = "g", .pack_cid = pack.pack_cid};
  EXPECT_EQ(must(manager.mount(plain, "did:key:z")).trust_weight, 0.65F);
  const auto weighed = [&](float weight) {
    pb::MountPackRequest request = plain;
    request.trust_weight = weight;
    return refusal(request);
  };
  EXPECT_EQ(weighed(0), kNoError);
  EXPECT_EQ(weighed(1), kNoError);
  for (const float bad : {std::numeric_limits<float>::quiet_NaN(), -0.01F, 1.01F}) {
    EXPECT_EQ(weighed(bad), "INVALID_ARGUMENT: malformed Radizezur");
  }
  EXPECT_EQ(must(ready.of_group("g"))->front().mount.trust_weight, 1);

  EXPECT_EQ(refusal({.group_id = std::string(65'536, 'g'), .pack_cid = pack.pack_cid}),
            "INVALID_ARGUMENT: malformed Radizezur");
  EXPECT_EQ(refusal({.group_id = "g", .pack_cid = "unknown"}),
            "FAILED_PRECONDITION: pack is not ready");
  EXPECT_EQ(refusal({.group_id = "g", .pack_cid = install(2, pb::PackState::kFailed).pack_cid}),
            "FAILED_PRECONDITION: pack is not ready");
  must(manager.unmount("g", pack.pack_cid));
  must(manager.unmount("g", pack.pack_cid));
  EXPECT_EQ(usable("g"), 0);
}

TEST_F(MountsTest, NeverOutliveTheirPack) {
  const pb::InstalledPack pack = install(1);
  mount("g", pack);
  EXPECT_FALSE(must(catalog.claim_deletion(pack)));
  must(manager.unmount("g", pack.pack_cid));
  EXPECT_TRUE(must(catalog.claim_deletion(pack)));
  EXPECT_EQ(refusal({.group_id = "g", .pack_cid = pack.pack_cid}),
            "FAILED_PRECONDITION: pack is not ready");
}

TEST_F(MountsTest, StopAtTheNumberThatASearchCanTake) {
  for (int i = 0; i < 256; ++i) mount("g", install(i));
  const pb::InstalledPack one_more = install(256);
  EXPECT_EQ(refusal({.group_id = "g", .pack_cid = one_more.pack_cid}),
            "RESOURCE_EXHAUSTED: pack resource limit exceeded");
  mount("g", {.pack_cid = fmt::format("{:036}", 7)}, 0.1F);  // again
  EXPECT_EQ(usable("g"), 256);

  std::vector<Bytes> listed;
  pb::ListMountsRequest request{.group_id = "g"};
  do {
    const auto page = must(manager.list_page(request));
    for (const pb::PackMount& each : page.mounts) listed.push_back(each.pack_cid);
    request.page_token = page.next_page_token;
  } while (!request.page_token.empty());
  EXPECT_EQ(listed.size(), 256);
  EXPECT_TRUE(std::ranges::is_sorted(listed));

  // The groups of one search share the limit.
  mount("h", one_more);
  const std::vector<std::string> both = {"g", "h"};
  EXPECT_EQ(error_text(ready.of_groups(both)), "RESOURCE_EXHAUSTED: pack resource limit exceeded");
}

TEST_F(MountsTest, OfSeveralGroupsGetTheLeastTrust) {
  const pb::InstalledPack shared = install(1);
  mount("a", shared, 0.8F, true);
  mount("b", shared, 0.3F, false);
  mount("b", install(2), 0.9F, true);
  const std::vector<std::string> groups = {"b", "a", "b", "none"};
  std::map<uint64_t, std::pair<float, bool>> found;
  for (const auto& [scope, each] : must(ready.of_groups(groups))) {
    found[scope] = {each.mount.trust_weight, each.mount.allow_procedures};
  }
  EXPECT_THAT(found, UnorderedElementsAre(Pair(1, Pair(0.3F, false)), Pair(2, Pair(0.9F, true))));
}

TEST_F(MountsTest, StayWhileASearchReadsThem) {
  constexpr int kPacks = 100;
  for (int i = 0; i < kPacks; ++i) mount("g", install(i));
  const pb::InstalledPack other = install(kPacks);
  const std::vector<std::string> groups = {"g"};
  // After each change of the catalog, the next search drops what the others have found.
  std::atomic<int> searching = 4;
  std::vector<std::jthread> searches;
  for (int thread = 0; thread < 4; ++thread) {
    searches.emplace_back([&] {
      for (int i = 0; i < 300; ++i) EXPECT_EQ(must(ready.of_groups(groups)).size(), kPacks);
      --searching;
    });
  }
  while (searching > 0) mount("other", other);
}

TEST_F(MountsTest, AreLeftOutWithALineIfTheCatalogContradictsThem) {
  for (int i = 1; i <= 6; ++i) mount("g", install(i));
  const auto cid = [](int number) { return fmt::format("{:036}", number); };
  const auto write = [&](const storage::Key& key, const Bytes& value) {
    meta::Txn txn = group.state.store->begin();
    must(txn.put(meta::m_state(*group.state.store), key, value));
    must(txn.commit());
  };
  write(must(meta::pack_mount_key("g", cid(1))), "\xff");
  write(must(meta::pack_mount_key("g", cid(2))),
        wire::encode(pb::PackMount{.group_id = "other", .pack_cid = cid(2)}));
  write(meta::installed_pack_key(cid(3)), "\xff");
  write(meta::installed_pack_key(cid(4)),
        wire::encode(pb::InstalledPack{
            .pack_cid = cid(4), .pack_scope_id = 4, .state = pb::PackState::kDeleting}));
  write(meta::pack_scope_key(5), wire::encode(pb::PackScopeBinding{5, cid(1)}));

  testing::internal::CaptureStderr();
  EXPECT_EQ(usable("g"), 1);
  const std::string lines = testing::internal::GetCapturedStderr();
  for (const char* reason : {"MalformedMount", "MountKeyValueMismatch", "MalformedDescriptor",
                             "DescriptorNotReady", "ScopeBindingMismatch"}) {
    EXPECT_THAT(lines, HasSubstr(fmt::format("pack-catalog-audit level=WARN reason={} ", reason)));
  }
  EXPECT_THAT(lines, HasSubstr("reason=DescriptorNotReady group_id=g pack_scope_id=4 "
                               "cid_prefix=3030303030303030 key_prefix="));
}

}  // namespace
}  // namespace kelbrant::pack
