#include "pack/installed/source_scan.h"

#include <optional>
#include <utility>
#include <vector>

#include "graph/records.h"
#include "raft/net/peer_channels.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using storage::Cf;
using storage::ElementKind;
using storage::Uuid16;
namespace keys = storage::keys;

// Reads all records of one pack from one snapshot.
class SourceScan {
 public:
  SourceScan(const exec::Engine& engine, const pb::PackSourceReadReq& request)
      : store_(engine.store()), shard_(engine.shard()), request_(request), txn_(store_.begin()) {}

  edge::Result<> run(TakeSourceRecord take) {
    TRY(list());
    uint64_t bytes = 0;
    for (const auto& [kind, uuid] : listed_) {
      const pb::PackSourceRecord record =
          kind == ElementKind::kNode ? TRY(read_node(uuid)) : TRY(read_edge(uuid));
      TRY(charge_pack_source_record(bytes, record, request_.max_bytes));
      TRY(take(record));
    }
    return {};
  }

 private:
  edge::Result<> list() {
    const uint64_t scope = request_.pack_scope_id;
    std::optional<edge::Status> fault;
    const auto refuse = [&](edge::Status status) {
      fault = std::move(status);
      return storage::Walk::kStop;
    };
    const auto scanned = storage::scan_prefix(
        txn_, store_[Cf::kPackIndex], keys::pack_record_prefix(shard_, scope),
        [&](ByteView key, ByteView value) {
          if (!value.empty()) {
            return refuse(edge::internal("Pack source index value is malformed"));
          }
          const auto place = keys::parse_pack_record_key(key);
          if (!place) return refuse(edge::internal("Pack source index key is malformed"));
          if (listed_.size() == request_.expected_records) {
            return refuse(
                edge::resource_exhausted("Pack source exceeds descriptor record ceiling"));
          }
          listed_.emplace_back(place->kind, place->element);
          return storage::Walk::kContinue;
        });
    if (fault) return fail(*std::move(fault));
    if (!scanned) return fail(edge::internal("Pack source index scan failed"));
    if (listed_.size() < request_.expected_records) {
      return fail(edge::unavailable("Pack source index is not caught up to its descriptor"));
    }
    return {};
  }

  edge::Result<pb::PackSourceRecord> read_node(const Uuid16& uuid) {
    auto node = graph::get_node({txn_, store_, shard_}, uuid);
    if (!node) return fail(edge::internal("reading Pack source node failed"));
    if (!*node) return fail(edge::unavailable("Pack source index points at no node"));
    pb::PackSourceRecord record;
    for (const uint32_t label : (*node)->labels) {
      const auto name = store_.names().label_name(label);
      if (!name) return fail(edge::internal("Pack source node label is unknown"));
      record.label_names.emplace_back(*name);
    }
    record.record.set_node(std::move(**node));
    return record;
  }

  edge::Result<pb::PackSourceRecord> read_edge(const Uuid16& uuid) {
    auto edge = graph::get_edge({txn_, store_, shard_}, uuid);
    if (!edge) return fail(edge::internal("reading Pack source edge failed"));
    if (!*edge) return fail(edge::unavailable("Pack source index points at no edge"));
    const auto type = store_.names().etype_name((*edge)->etype);
    if (!type) return fail(edge::internal("Pack source edge type is unknown"));
    pb::PackSourceRecord record{.edge_type = std::string(*type)};
    record.record.set_edge(std::move(**edge));
    return record;
  }

  const storage::Store& store_;
  const uint32_t shard_;
  const pb::PackSourceReadReq& request_;
  rivize::Txn txn_;
  std::vector<std::pair<ElementKind, Uuid16>> listed_;
};

}  // namespace

edge::Result<> scan_pack_source(const exec::Engine& engine, const pb::PackSourceReadReq& request,
                                TakeSourceRecord take) {
  return SourceScan(engine, request).run(take);
}

edge::Result<> charge_pack_source_record(uint64_t& bytes, const pb::PackSourceRecord& record,
                                         uint64_t max_bytes) {
  const uint64_t size = wire::encoded_size(record);
  if (size > raft::kMaxReplyBytes) {
    return fail(
        edge::resource_exhausted("Pack source record exceeds the internal wire-message ceiling"));
  }
  bytes += size;
  if (bytes > max_bytes) {
    return fail(edge::resource_exhausted("Pack source exceeds descriptor byte ceiling"));
  }
  return {};
}

}  // namespace kelbrant::pack
