#include "exec/replica/data_applier.h"

#include <optional>
#include <utility>

#include <fmt/core.h>

#include "base/log.h"
#include "exec/replica/proposals.h"
#include "graph/names.h"
#include "graph/queues/pending.h"
#include "raft/codec.h"
#include "storage/snapshot/snapshot.h"
#include "wire/codec.h"
#include "wire/pb/raft.h"

namespace kelbrant::exec {
namespace {

using graph::AppliedMarker;
using raft::in_context;
using raft::Outcome;

constexpr std::string_view kInvalidBatchText = "invalid effects batch";
constexpr std::string_view kApplyFailedText = "committed effects batch storage apply failed";

}  // namespace

DataApplier::DataApplier(std::shared_ptr<storage::Store> store, uint32_t shard,
                         std::shared_ptr<graph::StateMachine> machine, FileSystem& files)
    : store_(std::move(store)), shard_(shard), machine_(std::move(machine)), files_(files) {}

Outcome<std::unique_ptr<DataApplier>> DataApplier::create(
    std::shared_ptr<storage::Store> store, uint32_t shard,
    std::shared_ptr<graph::StateMachine> machine, FileSystem& files) {
  std::unique_ptr<DataApplier> applier(
      new DataApplier(std::move(store), shard, std::move(machine), files));
  // The last process may have died right after an import.
  const auto rebuilt = applier->rebuild("indexed");
  if (rebuilt) return applier;
  // A store that was opened although it is known to be damaged cannot be made anew, and still
  // serves all that it can read.
  const storage::Store& opened = *applier->store_;
  if (opened.has_new_damage() || !storage::is_damaged(opened.dir(), files)) {
    return fail(rebuilt.error());
  }
  log_line("{}: {}; labels may be unknown, and turns may wait that enrichment does not find",
           opened.dir(), rebuilt.error().text);
  return applier;
}

Outcome<raft::SnapshotMeta> DataApplier::durable_marker() {
  constexpr std::string_view kContext = "read the shard's durable applied marker";
  const pb::StoredLogId id = TRY(in_context(kContext, graph::read_applied_log_id(*store_, shard_)));
  const Bytes conf = TRY(in_context(kContext, graph::read_membership(*store_, shard_)));
  return raft::SnapshotMeta{TRY(raft::decode_membership(conf)), id.index, id.term};
}

Outcome<Bytes> DataApplier::apply(const raft::Entry& entry) {
  const AppliedMarker marker = AppliedMarker::of_entry(entry.index, entry.term);
  const auto batch = wire::decode<pb::EffectsBatch>(entry.command());
  if (!batch) return reject_committed(marker, kInvalidBatchText);

  const Result<graph::ApplyReply> reply = [&] {
    const auto deferral = store_->defer_commits();
    return machine_->apply_committed(*store_, shard_, marker, *batch);
  }();
  if (reply) {
    return wire::encode(pb::ApplyReplyMsg{.applied_index = reply->applied_index,
                                          .effects_applied = reply->effects_applied});
  }
  const Error& error = reply.error();
  if (graph::is_fault_of_batch(error.code())) {
    log_line("shard {}: {}{}", shard_, kCommittedRejection, error.message());
    return reject_committed(marker, error.answer());
  }
  return fail(raft::Failure{fmt::format("{}: {}", kApplyFailedText, error.message())});
}

Outcome<> DataApplier::on_applied_batch() {
  return in_context(kApplyFailedText, store_->write_deferred());
}

Outcome<Bytes> DataApplier::reject_committed(const AppliedMarker& marker, std::string_view reason) {
  TRY(in_context("advance marker for deterministically rejected committed batch",
                 graph::advance_applied_marker(*store_, shard_, marker)));
  return wire::encode(
      pb::ApplyReplyMsg{.applied_index = marker.index, .rejection = std::string(reason)});
}

Outcome<> DataApplier::advance_marker(const raft::SnapshotMeta& to) {
  AppliedMarker marker = AppliedMarker::of_entry(to.index, to.term);
  marker.membership = raft::encode_membership(to.conf);
  constexpr std::string_view kContext = "advance the shard's applied marker";
  TRY(in_context(kContext, graph::advance_applied_marker(*store_, shard_, marker)));
  return in_context(kContext, store_->sync());
}

Outcome<raft::RaftApplier::WriteImage> DataApplier::open_snapshot() {
  return [view = store_->begin(), this](const std::string& path) mutable -> Outcome<> {
    TRY(in_context("spool the shard's applied state to " + path,
                   storage::spool_shard_to_file(*store_, view, shard_, path, files_)));
    return {};
  };
}

Outcome<> DataApplier::restore_from_file(const std::string& path) {
  const auto file =
      TRY(in_context("open staged shard image " + path, files_.open(path, OpenMode::kRead)));
  // Even a failed import has changed rows that `machine_` remembers.
  const auto imported = storage::import_shard_streaming(*store_, shard_, *file);
  machine_->feed().tell_replaced();
  TRY(in_context("install staged shard image", imported));
  return rebuild("reindexed after install");
}

// What the node keeps beside the replicated rows. Snapshot images leave the index of episodes out,
// and without it enrichment would find nothing to do.
Outcome<> DataApplier::rebuild(std::string_view done) {
  TRY(in_context("read the names of labels and edge types", graph::load_names(*store_, shard_)));
  const uint64_t pending = TRY(in_context("rebuild the index of episodes that await enrichment",
                                          graph::rebuild_pending(*store_, shard_)));
  log_line("enrich queue: shard {} — {} pending episode(s) {}", shard_, pending, done);
  return {};
}

}  // namespace kelbrant::exec
