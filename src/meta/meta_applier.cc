#include "meta/meta_applier.h"

#include <utility>

#include "graph/apply/marker.h"
#include "meta/state_machine.h"
#include "raft/codec.h"
#include "storage/snapshot/snapshot.h"
#include "wire/codec.h"

namespace kelbrant::meta {

using graph::AppliedMarker;
using raft::in_context;
using raft::Outcome;

MetaApplier::MetaApplier(std::shared_ptr<Store> store, std::shared_ptr<RoutingCache> routing,
                         FileSystem& files)
    : store_(std::move(store)), routing_(std::move(routing)), files_(files) {}

Outcome<raft::SnapshotMeta> MetaApplier::durable_marker() {
  constexpr std::string_view kContext = "read the meta group's durable applied marker";
  const pb::StoredLogId id =
      TRY(in_context(kContext, graph::read_applied_log_id(*store_, kMetaShard)));
  const Bytes conf = TRY(in_context(kContext, graph::read_membership(*store_, kMetaShard)));
  return raft::SnapshotMeta{TRY(raft::decode_membership(conf)), id.index, id.term};
}

Outcome<Bytes> MetaApplier::apply(const raft::Entry& entry) {
  const auto command = TRY(in_context("a meta entry must carry a MetaCommand",
                                      wire::decode<pb::MetaCommand>(entry.command())));
  const auto apply_with_marker = [&]() -> Result<pb::MetaReply> {
    Txn txn = store_->begin();
    auto reply = TRY(apply_command(txn, *store_, command));
    TRY(graph::write_applied_marker({txn, *store_, kMetaShard},
                                    AppliedMarker::of_entry(entry.index, entry.term)));
    TRY(txn.commit());
    return reply;
  };
  return wire::encode(
      TRY(in_context("committed meta command applies cleanly", apply_with_marker())));
}

Outcome<> MetaApplier::on_applied_batch() {
  return in_context("rebuild and publish the meta routing table after a committed batch",
                    republish_routing());
}

Outcome<> MetaApplier::advance_marker(const raft::SnapshotMeta& to) {
  AppliedMarker marker = AppliedMarker::of_entry(to.index, to.term);
  marker.membership = raft::encode_membership(to.conf);
  constexpr std::string_view kContext = "advance the meta group's applied marker";
  TRY(in_context(kContext, graph::advance_applied_marker(*store_, kMetaShard, marker)));
  return in_context(kContext, store_->sync());
}

Outcome<raft::RaftApplier::WriteImage> MetaApplier::open_snapshot() {
  return [view = store_->begin(), this](const std::string& path) mutable -> Outcome<> {
    TRY(in_context(
        "write snapshot image",
        in_context("spool the meta group's m_state into a snapshot image",
                   storage::spool_shard_to_file(*store_, view, kMetaShard, path, files_))));
    return {};
  };
}

Outcome<> MetaApplier::restore_from_file(const std::string& path) {
  constexpr std::string_view kContext =
      "install a received m_state snapshot image and republish routing";
  const auto file =
      TRY(in_context("read staged snapshot " + path, files_.open(path, OpenMode::kRead)));
  TRY(in_context(kContext, storage::import_shard_streaming(*store_, kMetaShard, *file)));
  return in_context(kContext, republish_routing());
}

Result<> MetaApplier::republish_routing() {
  Txn txn = store_->begin();
  if (auto table = TRY(build_routing_table(txn, *store_))) routing_->publish(*std::move(table));
  return {};
}

}  // namespace kelbrant::meta
