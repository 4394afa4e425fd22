#include "pack/installed/peer_service.h"

#include <chrono>
#include <optional>
#include <string_view>
#include <vector>

#include <fmt/core.h>

#include "graph/apply/packs/artifact.h"
#include "graph/records.h"
#include "graph/schema.h"
#include "raft/net/peer_channels.h"
#include "storage/scan.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using storage::Cf;
using storage::ElementKind;
using storage::Uuid16;
namespace keys = storage::keys;

constexpr std::chrono::seconds kBarrierTimeout(5);

// This node's replica of a shard, once it shows all that was committed before the call. It need not
// lead: a member that reaches the leader knows as much.
edge::Result<std::shared_ptr<exec::Engine>> caught_up_replica(
    const raft::ShardHost& host, const cluster::Coordinator& coordinator, uint32_t shard,
    std::string_view what, std::string_view target) {
  const auto group = host.get(shard);
  if (!group)
    return fail(edge::failed_precondition(fmt::format("{} group is not hosted here", what)));
  auto engine = coordinator.replica_of(shard);
  if (!engine)
    return fail(edge::failed_precondition(fmt::format("{} is not a data group", target)));
  if (const auto caught_up = group->read_index(kBarrierTimeout); !caught_up) {
    return fail(edge::unavailable(
        fmt::format("{} ReadIndex unavailable: {}", what, caught_up.error().message())));
  }
  return engine;
}

// Reads all records of one pack at one moment.
class SourceScan {
 public:
  SourceScan(const exec::Engine& engine, const pb::PackSourceReadReq& request)
      : store_(engine.store()), shard_(engine.shard()), request_(request), txn_(store_.begin()) {}

  edge::Result<> run(const edge::Writer<pb::PackSourceRecord>& records) {
    auto schema = graph::SchemaRegistry::load(txn_, store_, shard_);
    if (!schema) return fail(edge::internal("reading Pack source schema failed"));
    schema_.emplace(std::move(*schema));
    TRY(list());
    uint64_t bytes = 0;
    for (const auto& [kind, uuid] : listed_) {
      const pb::PackSourceRecord record =
          kind == ElementKind::kNode ? TRY(read_node(uuid)) : TRY(read_edge(uuid));
      TRY(charge_pack_source_record(bytes, record, request_.max_bytes));
      TRY(records.send(record));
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
    auto node = graph::get_node(txn_, store_, shard_, uuid);
    if (!node) return fail(edge::internal("reading Pack source node failed"));
    if (!*node) return fail(edge::unavailable("Pack source index points at no node"));
    pb::PackSourceRecord record;
    for (const uint32_t label : (*node)->labels) {
      const auto name = schema_->label_name(label);
      if (!name) return fail(edge::internal("Pack source node label is unknown"));
      record.label_names.emplace_back(*name);
    }
    record.record.set_node(std::move(**node));
    return record;
  }

  edge::Result<pb::PackSourceRecord> read_edge(const Uuid16& uuid) {
    auto edge = graph::get_edge(txn_, store_, shard_, uuid);
    if (!edge) return fail(edge::internal("reading Pack source edge failed"));
    if (!*edge) return fail(edge::unavailable("Pack source index points at no edge"));
    const auto type = schema_->etype_name((*edge)->etype);
    if (!type) return fail(edge::internal("Pack source edge type is unknown"));
    pb::PackSourceRecord record{.edge_type = std::string(*type)};
    record.record.set_edge(std::move(**edge));
    return record;
  }

  const storage::Store& store_;
  const uint32_t shard_;
  const pb::PackSourceReadReq& request_;
  rivize::Txn txn_;
  std::optional<graph::SchemaRegistry> schema_;
  std::vector<std::pair<ElementKind, Uuid16>> listed_;
};

}  // namespace

void PackPeerService::add_to(edge::Routes& routes) {
  const auto self = shared_from_this();
  const edge::MethodOptions options{.max_reply_bytes = raft::kMaxReplyBytes, .queued_replies = 4};
  const auto admitted = [self](auto method) {
    return [self, method](edge::Call& call, const auto& request,
                          const auto& replies) -> edge::Result<> {
      TRY(self->host_->raft_transport_service()->admit(call, request));
      return ((*self).*method)(request, replies);
    };
  };
  routes.add(pb::RaftService::kReadPackSource, admitted(&PackPeerService::read_source), options);
  routes.add(pb::RaftService::kReadPackArtifact, admitted(&PackPeerService::read_artifact),
             options);
}

edge::Result<> PackPeerService::read_source(
    const pb::PackSourceReadReq& request, const edge::Writer<pb::PackSourceRecord>& records) const {
  if (request.expected_records == 0 || request.max_bytes == 0) {
    return fail(edge::invalid_argument("Pack source limits must be non-zero"));
  }
  const auto engine =
      TRY(caught_up_replica(*host_, *coordinator_, request.group, "Pack source", "Pack source"));
  return SourceScan(*engine, request).run(records);
}

edge::Result<> PackPeerService::read_artifact(
    const pb::PackArtifactReadReq& request,
    const edge::Writer<pb::PackArtifactChunk>& chunks) const {
  TRY(validate_pack_artifact_read(request.pack_scope_id, request.pack_cid, request.max_bytes));
  const auto engine = TRY(artifact_replica(*host_, *coordinator_, request.group));
  const auto copied = graph::copy_pack_artifact(
      engine->store(), engine->shard(), request.pack_scope_id, request.pack_cid, request.max_bytes,
      [&](ByteView bytes) -> IoResult<> {
        if (chunks.send({.data = Bytes(bytes)})) return {};
        return fail(IoError::other("artifact receiver closed"));
      });
  if (!copied) return fail(pack_artifact_read_status(copied.error()));
  return {};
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

edge::Result<> validate_pack_artifact_read(uint64_t scope, ByteView cid, uint64_t max_bytes) {
  if (scope == 0 || cid.empty() || max_bytes == 0) {
    return fail(edge::invalid_argument("Pack artifact identity and byte limit must be non-zero"));
  }
  if (max_bytes > graph::kMaxPackArtifactBytes) {
    return fail(
        edge::invalid_argument("Pack artifact byte limit exceeds the hard artifact ceiling"));
  }
  return {};
}

edge::Result<std::shared_ptr<exec::Engine>> artifact_replica(
    const raft::ShardHost& host, const cluster::Coordinator& coordinator, uint32_t shard) {
  return caught_up_replica(host, coordinator, shard, "Pack artifact", "Pack artifact target");
}

edge::Status pack_artifact_read_status(const graph::GraphError& error) {
  using Kind = graph::GraphError::Kind;
  if (error.kind() == Kind::kResourceLimit) return edge::resource_exhausted(error.message());
  // Of a replica that is behind the install, chunks are missing.
  if (error.kind() == Kind::kMalformed) return edge::unavailable(error.message());
  return edge::internal("reading replicated Pack artifact failed: " + error.message());
}

}  // namespace kelbrant::pack
