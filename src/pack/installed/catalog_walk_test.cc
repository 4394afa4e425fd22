#include "pack/installed/catalog_walk.h"

#include "base/hash/blake3.h"
#include "pack/installed/testing/cataloged.h"

namespace kelbrant::pack {
namespace {

using testing::ElementsAre;

TEST(ReconcileCheckpoint, IsReadBackUnlessAnythingIsWrong) {
  const ReconcileCheckpoint empty;
  EXPECT_EQ(empty.encode().size(), 49);
  const ReconcileCheckpoint full{.cursor = Bytes(4096, 'a'), .cycle_end = Bytes(4096, 'b')};
  for (const auto& at : {empty, full, {.cursor = {}, .cycle_end = "b"}}) {
    const Bytes bytes = at.encode();
    EXPECT_EQ(ReconcileCheckpoint::decode(bytes), at);
    for (size_t i = 0; i < bytes.size(); i += 7) {
      Bytes damaged = bytes;
      damaged[i] ^= 1;
      EXPECT_EQ(ReconcileCheckpoint::decode(damaged), std::nullopt) << i;
    }
    EXPECT_EQ(ReconcileCheckpoint::decode(bytes + "x"), std::nullopt);
    EXPECT_EQ(ReconcileCheckpoint::decode(bytes.substr(1)), std::nullopt);
  }
  const ReconcileCheckpoint invalid[] = {{.cursor = "b", .cycle_end = "a"},
                                         {.cursor = "b", .cycle_end = {}},
                                         {.cursor = {}, .cycle_end = ""},
                                         {.cursor = {}, .cycle_end = Bytes(4097, 'a')}};
  for (const auto& at : invalid) EXPECT_EQ(ReconcileCheckpoint::decode(at.encode()), std::nullopt);

  // A length without its flag, under a right hash.
  Bytes bytes = ReconcileCheckpoint{.cursor = {}, .cycle_end = "b"}.encode();
  bytes.resize(bytes.size() - sizeof(Blake3Digest));
  bytes[8] = 0;
  EXPECT_EQ(ReconcileCheckpoint::decode(bytes + Bytes(as_view(blake3(bytes)))), std::nullopt);
}

class CatalogWalkTest : public testing::Test {
 protected:
  void add(const std::string& cid) {
    put_in_catalog(
        catalog_, {.pack_cid = cid, .pack_scope_id = ++scopes_, .manifest_digest = Bytes(32, 'd')});
  }
  std::vector<std::string> next_page(size_t size = 64) {
    std::vector<std::string> cids;
    for (const auto& pack : must(walk_->next_page(size))) cids.push_back(pack.pack_cid);
    return cids;
  }
  void restart() { walk_.emplace(catalog_, dir_ / "staging"); }

  const TempDir dir_;
  meta::TestMetaGroup meta_;
  const PackCatalog catalog_{meta_.handle()};
  uint64_t scopes_ = 0;
  std::optional<ReconcileCatalog> walk_{std::in_place, catalog_, dir_ / "staging"};
};

TEST_F(CatalogWalkTest, GoesRoundAndMeetsEachPackOnce) {
  EXPECT_THAT(next_page(), ElementsAre());
  for (const char* cid : {"c", "a", "b"}) add(cid);
  EXPECT_THAT(next_page(2), ElementsAre("a", "b"));
  EXPECT_THAT(next_page(2), ElementsAre("a", "b"));
  ASSERT_OK(walk_->advance_before_action("a"));
  EXPECT_FALSE(walk_->advance_before_action("a"));
  EXPECT_FALSE(walk_->advance_before_action("d"));
  add("d");  // for the next round
  restart();
  EXPECT_THAT(next_page(), ElementsAre("b", "c"));
  ASSERT_OK(walk_->advance_before_action("c"));
  EXPECT_THAT(next_page(), ElementsAre("a", "b", "c", "d"));
}

TEST_F(CatalogWalkTest, ADamagedFileOnlyStartsItAnew) {
  for (const char* cid : {"a", "b"}) add(cid);
  next_page();
  ASSERT_OK(walk_->advance_before_action("a"));
  const std::string path = dir_ / "staging/.reconcile-checkpoint-v1";
  Bytes bytes = must(FileSystem::real().read_file(path, 1000));
  bytes[20] ^= 1;
  must(FileSystem::real().replace_file(path, path + ".tmp", bytes));
  restart();
  EXPECT_THAT(next_page(), ElementsAre("a", "b"));
}

}  // namespace
}  // namespace kelbrant::pack
