#include "pack/install/installed_content.h"

#include <filesystem>

#include "base/testing/test.h"
#include "graph/apply/packs/artifact.h"
#include "pack/format/testing/packs.h"
#include "pack/install/artifact.h"
#include "pack/install/testing/test_pack.h"

namespace kelbrant::pack {
namespace {

constexpr std::string_view kMismatch = "Radizezur digest mismatch";
constexpr std::string_view kIncomplete = "pack installation is temporarily unavailable";

class InstalledContentTest : public testing::Test {
 protected:
  std::string verify(const TestPack& pack, const PersistedStagedArtifact& artifact) {
    return error_text(verify_installed(*engine_, pack.row, FileSystem::real(), artifact,
                                       pack.materializer(*engine_)));
  }
  std::string replicate(const TestPack& pack, const PersistedStagedArtifact& artifact) {
    return error_text(replicate_canonical_artifact(coordinator_, *engine_, pack.row,
                                                   FileSystem::real(), artifact));
  }
  std::string stored_file(const TestPack& pack) {
    Bytes file;
    must(graph::copy_pack_artifact(engine_->store(), engine_->shard(), pack.row.pack_scope_id,
                                   pack.row.pack_cid, pack.file.size(), [&](ByteView chunk) {
                                     file += chunk;
                                     return IoResult<>();
                                   }));
    return file;
  }

  const TempDir dir_;
  const std::shared_ptr<exec::Engine> engine_ = must(exec::Engine::open(dir_ / "shard"));
  const cluster::Coordinator coordinator_{engine_};
};

TEST_F(InstalledContentTest, AllRecordsOfThePackAndNoOthers) {
  const TestPack pack;
  const auto artifact = pack.stage(dir_ / "pack");
  EXPECT_EQ(verify(pack, artifact), kMismatch);
  ASSERT_OK(pack.put_records(*engine_));
  EXPECT_EQ(verify(pack, artifact), kNoError);

  TestPack citing_others = pack;
  citing_others.citations = CitationIndex({{.local_id = id_of(1'000'000), .title = "another"}});
  EXPECT_EQ(verify(citing_others, artifact), kMismatch);

  // Of another pack, but in the same scope.
  ASSERT_OK(TestPack(1, 0).put_records(*engine_));
  EXPECT_EQ(verify(pack, artifact), kMismatch);
}

TEST_F(InstalledContentTest, ADamagedFileIsForGoodAndAMissingOneIsNot) {
  const TestPack pack;
  ASSERT_OK(pack.put_records(*engine_));
  const auto artifact = pack.stage(dir_ / "pack");
  std::filesystem::resize_file(artifact.path, pack.file.size() - 1);
  EXPECT_EQ(verify(pack, artifact), kMismatch);
  EXPECT_EQ(replicate(pack, artifact), kMismatch);
  std::filesystem::remove(artifact.path);
  EXPECT_EQ(verify(pack, artifact), kIncomplete);
  EXPECT_EQ(replicate(pack, artifact), kIncomplete);
}

TEST_F(InstalledContentTest, TheFileIsStoredOnceAndAsItIs) {
  const TestPack pack(40, 0, 20'000);
  ASSERT_GT(pack.file.size(), graph::kMaxPackArtifactChunkBytes);
  const auto artifact = pack.stage(dir_ / "pack");
  const auto stored_digest = [&] {
    return must(stored_artifact_digest(*engine_, pack.row.pack_scope_id));
  };
  std::stop_source stop;
  stop.request_stop();
  EXPECT_EQ(error_text(replicate_canonical_artifact(
                coordinator_, *engine_, pack.row, FileSystem::real(), artifact, stop.get_token())),
            kIncomplete);
  EXPECT_EQ(stored_digest(), std::nullopt);

  EXPECT_EQ(replicate(pack, artifact), kNoError);
  EXPECT_EQ(stored_file(pack), pack.file);
  EXPECT_EQ(stored_digest(), as_view(blake3(pack.file)));
  const uint64_t written = engine_->status().applied();
  EXPECT_EQ(replicate(pack, artifact), kNoError);
  EXPECT_EQ(engine_->status().applied(), written);

  // Whatever else is put in its place is not the pack of the row.
  EXPECT_EQ(replicate(pack, TestPack(2).stage(dir_ / "pack")), kMismatch);
  TestPack renamed = pack;
  renamed.row.manifest_digest = Bytes(32, 'x');
  EXPECT_EQ(replicate(renamed, pack.stage(dir_ / "pack")), kMismatch);
}

TEST_F(InstalledContentTest, RecordsComeOneKindAtATime) {
  const TestPack pack(5, 3);
  const auto artifact = pack.stage(dir_ / "pack");
  const auto count = [&](std::optional<ItemKind> kind) {
    auto records = must(InstallRecordStream::open(FileSystem::real(), artifact, kind));
    size_t count = 0;
    while (must(records.next())) ++count;
    return count;
  };
  EXPECT_EQ(count(ItemKind::kNode), 5);
  EXPECT_EQ(count(ItemKind::kEdge), 3);
  EXPECT_EQ(count({}), 8);
}

}  // namespace
}  // namespace kelbrant::pack
