#include "pack/installed/reconciler.h"

#include <filesystem>

#include "base/testing/manual_clock.h"
#include "graph/names.h"
#include "pack/installed/testing/cataloged.h"

namespace kelbrant::pack {
namespace {

using std::chrono::hours;
using std::chrono::microseconds;
using State = pb::PackState;

// Lets something happen before each change of the catalog.
class Interrupted final : public meta::MetaProposer {
 public:
  explicit Interrupted(meta::MetaProposer& inner) : inner_(inner) {}

  raft::Outcome<pb::MetaReply> propose_with_reply(const pb::MetaCommand& command) override {
    if (before) before();
    return inner_.propose_with_reply(command);
  }

  std::function<void()> before;

 private:
  meta::MetaProposer& inner_;
};

class ReconcilerTest : public testing::Test {
 protected:
  StagedArtifact receive(const TestPack& pack) const {
    StagingSink sink = must(staging_->receive({}));
    must(sink.write(pack.file));
    return std::move(sink).finish();
  }

  // The row and the file of an install that stopped in this state.
  pb::InstalledPack leave(TestPack pack, State state) {
    pack.row.content_shard = engine_->shard();
    pack.row.installed_at_us = clock_.now_us();
    must(staging_->persist(receive(pack), pack.row.pack_cid));
    return put_in_catalog(catalog_, pack.row, state);
  }

  void run() { ASSERT_OK(reconciler_->run_once()); }
  pb::InstalledPack row(const pb::InstalledPack& pack) {
    return *must(catalog_.read_descriptor(pack.pack_cid));
  }
  size_t files() { return must(staging_->list_persisted()).size(); }

  const TempDir dir_;
  ManualClock clock_;
  const std::shared_ptr<exec::Engine> engine_ = must(exec::Engine::open(dir_ / "shard"));
  const std::shared_ptr<cluster::Coordinator> coordinator_ =
      std::make_shared<cluster::Coordinator>(engine_);
  meta::TestMetaGroup meta_;
  const std::shared_ptr<Interrupted> proposer_ = std::make_shared<Interrupted>(meta_);
  const PackCatalog catalog_{
      std::make_shared<meta::MetaGroup>(proposer_, meta_.state.store.shared())};
  const std::shared_ptr<const StagingStore> staging_ =
      std::make_shared<StagingStore>(dir_ / "staging");
  const std::shared_ptr<PackInstaller> installer_ = std::make_shared<PackInstaller>(
      coordinator_, catalog_, staging_, PackInstaller::Options{.clock = clock_});
  std::optional<PackReconciler> reconciler_{std::in_place, installer_,
                                            std::make_shared<PackRemover>(coordinator_, catalog_),
                                            ReconcilerConfig{.clock = &clock_}};
};

TEST_F(ReconcilerTest, InstallsGoOnWhereverTheyHaveStopped) {
  for (const State state : {State::kStaging, State::kInstalling, State::kFailed}) {
    TestPack pack;
    pack.row.pack_scope_id = std::to_underlying(state);
    const auto left = leave(pack, state);
    clock_.advance(hours(48));
    run();
    EXPECT_EQ(row(left).state, State::kReady);
    EXPECT_EQ(files(), 0);
  }
}

TEST_F(ReconcilerTest, ARunningInstallIsLeftAlone) {
  const TestPack pack;
  StagedArtifact artifact = receive(pack);
  auto verified = must(verify_staged(artifact, false, {.allow_unsigned = true}, 0));
  int runs = 0;
  proposer_->before = [&] {
    ++runs;
    clock_.advance(hours(48));
    run();
  };
  const auto installed =
      must(installer_->install(std::move(verified), std::move(artifact), "test"));
  EXPECT_GE(runs, 2);
  EXPECT_EQ(installed.state, State::kReady);
  EXPECT_EQ(row(installed), installed);
}

TEST_F(ReconcilerTest, AnInstallWithoutItsFileCanBeRemovedAfterADay) {
  const auto left = leave(TestPack(), State::kInstalling);
  staging_->remove_persisted(left.pack_cid);
  run();
  clock_.advance(hours(24) - microseconds(1));
  run();
  EXPECT_EQ(row(left).state, State::kInstalling);
  clock_.advance(microseconds(1));
  run();
  EXPECT_EQ(row(left).error_code, "InstallIncomplete");
  // The row stays: somebody may still upload the file again.
  clock_.advance(hours(48));
  run();
  EXPECT_EQ(row(left).state, State::kFailed);
}

TEST_F(ReconcilerTest, ADamagedFileIsGivenUpAfterADay) {
  const auto left = leave(TestPack(), State::kInstalling);
  std::filesystem::resize_file(must(staging_->persisted_for(left.pack_cid, {})).path, 100);
  run();
  EXPECT_EQ(row(left).error_code, "DigestMismatch");
  run();
  EXPECT_EQ(row(left).state, State::kFailed);
  clock_.advance(hours(24));
  run();
  EXPECT_EQ(row(left).state, State::kTombstoned);
  EXPECT_EQ(files(), 0);
}

TEST_F(ReconcilerTest, AFailureThatPassesDecidesNothing) {
  const auto left = leave(TestPack(), State::kFailed);
  clock_.advance(hours(48));
  meta_.fail_with("no quorum");
  run();
  EXPECT_EQ(row(left).state, State::kFailed);
  meta_.fail_with(std::nullopt);
  run();
  EXPECT_EQ(row(left).state, State::kReady);
}

// The shard gets no room back.
TEST_F(ReconcilerTest, APackWhoseNamesFindNoRoomIsNotTriedAgain) {
  const std::string endless(64 * graph::kMaxCallerId, 'x');
  must(engine_->commit(exec::CommitMode::kBackground,
                       {.request_id = "names", .interned = {{endless, 50'000}}}));
  const auto left = leave(TestPack(), State::kInstalling);
  run();
  EXPECT_EQ(row(left).error_code, "LimitExceeded");
  EXPECT_EQ(files(), 0);
  proposer_->before = [] { ADD_FAILURE() << "the pack is tried again"; };
  clock_.advance(hours(48));
  run();
}

TEST_F(ReconcilerTest, RemovalsAreFinished) {
  const auto left = leave(TestPack(), State::kReady);
  ASSERT_TRUE(must(catalog_.claim_deletion(left)));
  run();
  EXPECT_EQ(row(left).state, State::kTombstoned);
  EXPECT_EQ(files(), 0);
}

TEST_F(ReconcilerTest, FilesThatNobodyNeedsAreDeleted) {
  leave(TestPack(), State::kReady);
  const TestPack unknown;
  must(staging_->persist(receive(unknown), unknown.row.pack_cid));
  const auto modified = must(staging_->list_persisted()).front().modified_ns;
  clock_.advance(std::chrono::nanoseconds(modified - clock_.now_ns()));
  run();
  EXPECT_EQ(files(), 1);
  clock_.advance(hours(25));
  run();
  EXPECT_EQ(files(), 0);
}

}  // namespace
}  // namespace kelbrant::pack
