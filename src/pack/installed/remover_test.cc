#include "pack/installed/remover.h"

#include "exec/outcome.h"
#include "graph/apply/packs/records.h"
#include "pack/install/artifact.h"
#include "pack/installed/testing/cataloged.h"
#include "storage/testing/test_store.h"

namespace kelbrant::pack {
namespace {

using State = pb::PackState;

class RemoverTest : public testing::Test {
 protected:
  // A pack with its records and its file.
  pb::InstalledPack install(TestPack pack, State state = State::kReady) {
    pack.row.content_shard = engine_->shard();
    must(pack.put_records(*engine_));
    must(replicate_canonical_artifact(*coordinator_, *engine_, pack.row, FileSystem::real(),
                                      pack.stage(dir_ / "pack")));
    return put_in_catalog(catalog_, pack.row, state);
  }
  void set_mounted(const pb::InstalledPack& pack, bool mounted) {
    meta_.state.apply(
        mounted ? pb::MetaCommand::put_pack_mount(
                      {.mount = pb::PackMount{.group_id = "g", .pack_cid = pack.pack_cid}})
                : pb::MetaCommand::delete_pack_mount({.group_id = "g", .pack_cid = pack.pack_cid}));
  }

  std::string remove(const pb::InstalledPack& pack) {
    return error_text(remover_.remove(pack.pack_cid));
  }
  State state_of(const pb::InstalledPack& pack) {
    return must(catalog_.read_descriptor(pack.pack_cid))->state;
  }
  bool is_stored(const pb::InstalledPack& pack) {
    return !must(graph::pack_scope_inventory_is_empty(engine_->store(), engine_->shard(),
                                                      pack.pack_scope_id));
  }

  const TempDir dir_;
  const std::shared_ptr<exec::Engine> engine_ = must(exec::Engine::open(dir_ / "shard"));
  const std::shared_ptr<cluster::Coordinator> coordinator_ =
      std::make_shared<cluster::Coordinator>(engine_);
  meta::TestMetaGroup meta_;
  const PackCatalog catalog_{meta_.handle()};
  const PackRemover remover_{coordinator_, catalog_};
};

TEST_F(RemoverTest, NothingOfThePackIsLeftAndItStaysRemoved) {
  const auto rows = [&] { return storage::shard_rows(engine_->store(), engine_->shard()); };
  const auto before = rows();
  const auto pack = install(TestPack());
  ASSERT_TRUE(is_stored(pack));
  EXPECT_EQ(must(remover_.remove(pack.pack_cid)).state, State::kTombstoned);
  EXPECT_EQ(state_of(pack), State::kTombstoned);
  EXPECT_FALSE(is_stored(pack));
  // Only the records that make batches and edges idempotent remain, and the shard's names.
  using storage::Cf;
  for (const auto& [key, value] : rows()) {
    if (before.contains(key)) continue;
    EXPECT_THAT(key.first,
                testing::AnyOf(Cf::kSMeta, Cf::kSDedup, Cf::kCoherence, Cf::kGEdgeIncidence));
  }
  EXPECT_EQ(must(engine_->execute("MATCH (n:Person) RETURN n")).rows.size(), 0);
  EXPECT_EQ(remove(pack), kNoError);
  EXPECT_EQ(error_text(catalog_.put(pack)), "pack installation is temporarily unavailable");
}

TEST_F(RemoverTest, ARemovalCanGoOnAfterAnyStep) {
  const auto pack = install(TestPack());
  // The catalog fails before anything is done, and after the records are gone.
  meta_.fail_with("no quorum");
  EXPECT_EQ(remove(pack), "pack installation is temporarily unavailable");
  EXPECT_EQ(state_of(pack), State::kReady);
  EXPECT_TRUE(is_stored(pack));
  meta_.fail_with(std::nullopt);
  ASSERT_TRUE(must(catalog_.claim_deletion(pack)));
  meta_.fail_with("no quorum");
  EXPECT_EQ(remove(pack), "pack installation is temporarily unavailable");
  EXPECT_EQ(state_of(pack), State::kDeleting);
  EXPECT_FALSE(is_stored(pack));
  meta_.fail_with(std::nullopt);
  EXPECT_OK(remover_.cleanup(*must(catalog_.read_descriptor(pack.pack_cid))));
  EXPECT_EQ(state_of(pack), State::kTombstoned);
}

TEST_F(RemoverTest, LeavesAloneWhatIsInUse) {
  EXPECT_EQ(error_text(remover_.remove("none")), "pack is not ready");
  const auto pack = install(TestPack());
  set_mounted(pack, true);
  EXPECT_EQ(remove(pack), "pack is still mounted");
  EXPECT_OK(remover_.cleanup(pack));
  EXPECT_EQ(state_of(pack), State::kReady);
  EXPECT_TRUE(is_stored(pack));
  set_mounted(pack, false);
  EXPECT_EQ(remove(pack), kNoError);
}

TEST_F(RemoverTest, AnInstallIsRemovedOnceItHasFailed) {
  const auto pack = install(TestPack(), State::kInstalling);
  EXPECT_EQ(remove(pack), "pack is not ready");
  ASSERT_OK(catalog_.fail(pack, pb::PackErrorCode::kDigestMismatch));
  EXPECT_EQ(must(catalog_.read_descriptor(pack.pack_cid))->error_code, "DigestMismatch");
  // `pack` is a stale row.
  EXPECT_OK(remover_.cleanup(pack));
  EXPECT_EQ(state_of(pack), State::kFailed);
  EXPECT_EQ(remove(pack), kNoError);
  EXPECT_FALSE(is_stored(pack));
}

}  // namespace
}  // namespace kelbrant::pack
