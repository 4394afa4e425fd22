#include "exec/replica/data_applier.h"

#include "base/testing/fault_file_system.h"
#include "exec/replica/testing/commands.h"
#include "storage/keys.h"
#include "storage/testing/test_store.h"
#include "wire/codec.h"
#include "wire/pb/records.h"

namespace kelbrant::exec {
namespace {

using storage::Cf;
using testing::StartsWith;

raft::Entry entry(raft::Index index, Bytes data = wire::encode(command("a"))) {
  return {.term = 2, .index = index, .data = std::make_shared<const Bytes>(std::move(data))};
}

class DataApplierTest : public testing::Test {
 protected:
  std::unique_ptr<DataApplier> applier(ApplyBatch apply_batch = count_command) {
    return must(DataApplier::create(store_.shared(), kTestShard,
                                    std::make_shared<TestMachine>(std::move(apply_batch)), disk_));
  }
  std::unique_ptr<DataApplier> failing_with(Error error) {
    return applier([error](auto&&...) { return fail(error); });
  }

  size_t pending_rows() {
    return std::ranges::count(storage::shard_rows(store_, kTestShard), Cf::kEnrichPending,
                              [](const auto& row) { return row.first.first; });
  }

  FaultFileSystem disk_{test_seed()};
  storage::TestStore store_{storage::test_store_options(disk_)};
};

TEST_F(DataApplierTest, AFaultOfTheBatchIsARejectionThatMovesTheMarker) {
  const std::pair<Error, std::string> cases[] = {
      {graph::shard_mismatch(3, 5), "batch routed to wrong shard"},
      {graph::endpoint_missing("src"), "edge endpoint missing"},
      {graph::empty_effect(), "effect has no operation"},
      {graph::unknown_write_origin(7), "unknown write origin"},
      {graph::privileged_write_origin(1), "privileged write origin rejected"},
      {graph::immutable_pack_record(), "immutable Pack record"},
      {graph::invalid_batch("why"), "invalid effects batch"},
      {graph::resource_limit("row-count"), "graph authorization resource limit"},
      {graph::too_large_write(), graph::too_large_write().message()},
  };
  raft::Index index = 0;
  for (const auto& [error, reason] : cases) {
    const Bytes reply = must(failing_with(error)->apply(entry(++index)));
    EXPECT_EQ(reply, wire::encode(pb::ApplyReplyMsg{index, 0, reason}));
    EXPECT_EQ(must(applier()->durable_marker()), (raft::SnapshotMeta{{}, index, 2}));
  }
  const raft::SnapshotMeta joined{{.voters = {0, 1}, .index = 9}, 9, 2};
  ASSERT_OK(applier()->advance_marker(joined));
  EXPECT_EQ(must(applier()->durable_marker()), joined);
  EXPECT_EQ(must(applier()->apply(entry(20, "\xff"))),
            wire::encode(pb::ApplyReplyMsg{20, 0, "invalid effects batch"}));
  EXPECT_EQ(must(applier()->durable_marker()).index, 20);
}

TEST_F(DataApplierTest, AFaultOfThisNodeIsAFailureThatLeavesTheMarker) {
  const rivize::Error engine = IoError::other("disk");
  const Error cases[] = {engine, wire::decode<pb::EffectsBatch>("\xff").error(),
                         graph::malformed("row")};
  for (const Error& error : cases) {
    EXPECT_EQ(error_text(failing_with(error)->apply(entry(1))),
              "committed effects batch storage apply failed: " + error.message());
  }
  const auto rejecting = failing_with(graph::empty_effect());
  disk_.fail_always(FaultFileSystem::on(FileOp::kWrite));
  EXPECT_THAT(error_text(rejecting->apply(entry(1))),
              StartsWith("advance marker for deterministically rejected committed batch: "));
  EXPECT_EQ(must(rejecting->durable_marker()), raft::SnapshotMeta{});
}

TEST_F(DataApplierTest, ARunOfCommandsIsOneWriteWhoseFailureIsReported) {
  const auto made = applier();
  const uint64_t writes = disk_.operations(FileOp::kWrite);
  for (raft::Index index = 1; index <= 20; ++index) ASSERT_OK(made->apply(entry(index)));
  ASSERT_OK(made->on_applied_batch());
  EXPECT_EQ(disk_.operations(FileOp::kWrite), writes + 1);

  ASSERT_OK(made->apply(entry(21)));
  disk_.fail_always(FaultFileSystem::on(FileOp::kWrite));
  EXPECT_THAT(error_text(made->on_applied_batch()),
              StartsWith("committed effects batch storage apply failed: "));
}

TEST_F(DataApplierTest, CompletesIndexesWhenMadeAndAfterARestore) {
  const pb::EnrichCheckpoint waiting{.session_uuid = Bytes(16, 's'), .group_id = "g"};
  store_.put(Cf::kEnrichment, storage::keys::enrichment_key(kTestShard, storage::filled_uuid(1)),
             wire::encode(waiting));
  const auto made = applier();
  EXPECT_EQ(pending_rows(), 1);

  ASSERT_OK(made->apply(entry(1)));
  const uint64_t syncs = store_.shared()->wal_sync_count();
  ASSERT_OK(made->advance_marker({{.voters = {1}}, 2, 1}));
  EXPECT_GT(store_.shared()->wal_sync_count(), syncs);  // the log may be dropped now
  auto write_image = must(made->open_snapshot());
  const storage::ShardRows then = storage::shard_rows(store_, kTestShard);
  ASSERT_OK(made->apply(entry(3)));
  ASSERT_OK(write_image("/image"));
  ASSERT_OK(made->restore_from_file("/image"));
  EXPECT_EQ(storage::shard_rows(store_, kTestShard), then);
}

TEST_F(DataApplierTest, KnowsTheNamesOfLabelsWhenMadeAndAfterARestore) {
  store_.put(Cf::kSMeta, storage::keys::meta_key(kTestShard, storage::MetaTag::kSchemaMap),
             wire::encode(pb::SchemaMap{.labels = {{"Topic", 9}}}));
  const auto made = applier();
  EXPECT_EQ(store_->names().label_id("Topic"), 9);
  ASSERT_OK(must(made->open_snapshot())("/image"));

  const storage::TestStore other(storage::test_store_options(disk_));
  const auto behind = must(DataApplier::create(
      other.shared(), kTestShard, std::make_shared<TestMachine>(count_command), disk_));
  ASSERT_OK(behind->restore_from_file("/image"));
  EXPECT_EQ(other->names().label_id("Topic"), 9);
}

TEST_F(DataApplierTest, NamesTheImageThatItCannotUse) {
  EXPECT_THAT(error_text(must(applier()->open_snapshot())("/no/image")),
              StartsWith("spool the shard's applied state to /no/image: "));
  EXPECT_THAT(error_text(applier()->restore_from_file("/no/image")),
              StartsWith("open staged shard image /no/image: "));
  ASSERT_OK(disk_.replace_file("/image", "/image.tmp", "no image"));
  EXPECT_THAT(error_text(applier()->restore_from_file("/image")),
              StartsWith("install staged shard image: "));
}

}  // namespace
}  // namespace kelbrant::exec
