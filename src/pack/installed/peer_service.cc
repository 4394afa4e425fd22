#include "pack/installed/peer_service.h"

#include <chrono>
#include <string_view>

#include <fmt/core.h>

#include "graph/apply/packs/artifact.h"
#include "pack/installed/source_scan.h"
#include "raft/net/peer_channels.h"

namespace kelbrant::pack {
namespace {

constexpr std::chrono::seconds kBarrierTimeout(5);

// This node's replica of a shard, once it shows all that was committed before the call. It need not
// lead: ReadIndex catches a follower up with the leader.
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

}  // namespace

void PackPeerService::add_to(edge::Routes& routes) {
  const auto self = shared_from_this();
  const edge::MethodOptions options{.traffic = edge::Traffic::kForwarded,
                                    .admits =
                                        [self](const edge::Call& call) {
                                          return self->host_->raft_transport_service()->admit(call);
                                        },
                                    .max_reply_bytes = raft::kMaxReplyBytes,
                                    .queued_replies = 4};
  const auto checked = [self](auto method) {
    return [self, method](edge::Call&, const auto& request, const auto& replies) -> edge::Result<> {
      TRY(self->host_->raft_transport_service()->check(request));
      return ((*self).*method)(request, replies);
    };
  };
  routes.add(pb::RaftService::kReadPackSource, checked(&PackPeerService::read_source), options);
  routes.add(pb::RaftService::kReadPackArtifact, checked(&PackPeerService::read_artifact), options);
}

edge::Result<> PackPeerService::read_source(
    const pb::PackSourceReadReq& request, const edge::Writer<pb::PackSourceRecord>& records) const {
  if (request.expected_records == 0 || request.max_bytes == 0) {
    return fail(edge::invalid_argument("Pack source limits must be non-zero"));
  }
  const auto engine =
      TRY(caught_up_replica(*host_, *coordinator_, request.group, "Pack source", "Pack source"));
  return scan_pack_source(*engine, request,
                          [&](const pb::PackSourceRecord& record) { return records.send(record); });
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

edge::Status pack_artifact_read_status(const Error& error) {
  if (error.code() == Error::kResourceExhausted) return error;
  // A replica that lags behind the install lacks chunks, so trying again may succeed.
  if (error.code() == Error::kDamaged) return edge::unavailable(error.message());
  return edge::internal("reading replicated Pack artifact failed: " + error.message());
}

}  // namespace kelbrant::pack
