#include "raft/net/transport_service.h"

#include <string>
#include <utility>

#include <fmt/core.h>

#include "raft/codec.h"
#include "raft/config.h"
#include "raft/leadership.h"
#include "raft/net/peer_channels.h"
#include "wire/codec.h"

namespace kelbrant::raft {
namespace {

edge::Status status_of(const Error& error) {
  switch (error.kind()) {
    case Error::Kind::kNotLeader:
      return edge::unavailable(error.message());
    case Error::Kind::kRejected:
      return edge::failed_precondition(error.detail());
    default:
      return edge::internal(error.message());
  }
}

// The answer to a forwarded write, from what the state machine has replied.
edge::Result<pb::ClientWriteReply> reply_to(const Result<Applied>& applied, bool is_meta) {
  if (!applied) return fail(status_of(applied.error()));
  pb::ClientWriteReply answer{.reply = pb::RaftReply()};
  if (is_meta) {
    auto reply = wire::decode<pb::MetaReply>(applied->reply);
    if (!reply) {
      return fail(edge::internal("decoding the meta reply failed: " + reply.error().message()));
    }
    // A command without any bytes is not shown to the state machine: there was nothing to do.
    if (applied->reply.empty()) reply->reply.set_ack({});
    answer.reply->reply.set_meta(std::move(*reply));
    return answer;
  }
  auto reply = wire::decode<pb::ApplyReplyMsg>(applied->reply);
  if (!reply) {
    return fail(edge::internal("decoding the apply reply failed: " + reply.error().message()));
  }
  if (!reply->rejection.empty()) {
    return fail(edge::failed_precondition(std::string(kCommittedRejection) + reply->rejection));
  }
  // A batch without any bytes is not shown to the state machine.
  if (applied->reply.empty()) reply->applied_index = applied->index;
  answer.reply->reply.set_apply(std::move(*reply));
  return answer;
}

}  // namespace

void RaftTransportService::add_to(edge::Routes& routes) {
  const auto self = shared_from_this();
  const edge::MethodOptions options{
      .traffic = edge::Traffic::kForwarded,
      .admits = [self](const edge::Call& call) { return self->admit(call); },
      .max_request_bytes = kMaxMessageBytes,
      .max_reply_bytes = kMaxReplyBytes,
      .queued_replies = 4};
  edge::MethodOptions at_once = options;
  at_once.may_block = false;
  at_once.traffic = edge::Traffic::kReplication;

  routes.add(
      pb::RaftService::kDeliver,
      [self](edge::Call&, pb::RaftMessage message) { return self->deliver(std::move(message)); },
      at_once);
  const auto with = [self](auto method) {
    return [self, method](edge::Call&, const auto& request, const auto& replies) {
      return ((*self).*method)(request, replies);
    };
  };
  routes.add(pb::RaftService::kClientWrite, with(&RaftTransportService::client_write), options);
  routes.add(pb::RaftService::kFetchSnapshot, with(&RaftTransportService::fetch_snapshot), options);
}

edge::Result<> RaftTransportService::admit(const edge::Call& call) const {
  const bool has_peers = parts_.peers->has_other_than(parts_.self);
  if (!has_peers && call.metadata().text(kMemberHeader) == std::to_string(parts_.self)) {
    is_taken_for_member_ = true;
  }
  if (parts_.is_peer && !parts_.is_peer(call.peer())) {
    return fail(
        edge::unauthenticated("dod raft transport requires a verified peer TLS certificate"));
  }
  // Otherwise any client of a node without peers could bypass the access gate.
  if (!has_peers) return fail(edge::permission_denied("this node has no peers"));
  return {};
}

template <typename Request>
edge::Result<> RaftTransportService::check_signed(const Request& request,
                                                  std::string_view what) const {
  const auto authenticator = parts_.authenticator->get();
  if (authenticator) return authenticator->verify(request);
  return fail(edge::unavailable(fmt::format("remote {} reads require a live meta keyring", what)));
}

edge::Result<> RaftTransportService::check(const pb::PackSourceReadReq& request) const {
  return check_signed(request, "Pack source");
}

edge::Result<> RaftTransportService::check(const pb::PackArtifactReadReq& request) const {
  return check_signed(request, "Pack artifact");
}

edge::Result<pb::RaftDeliverAck> RaftTransportService::deliver(pb::RaftMessage message) const {
  if (message.payload.empty()) return pb::RaftDeliverAck();  // a greeting
  auto decoded = decode<core::Message>(message.payload);
  if (!decoded) {
    return fail(edge::invalid_argument("undecodable raft message: " + decoded.error().message()));
  }
  if (const auto inbox = parts_.groups->inbox(message.group_id)) inbox->step(std::move(*decoded));
  return pb::RaftDeliverAck();
}

edge::Result<> RaftTransportService::client_write(const pb::ClientWriteReq& request,
                                                  edge::Writer<pb::ClientWriteReply> reply) const {
  TRY(verify(request));
  if (!request.cmd) return fail(edge::invalid_argument("ClientWrite with no command"));
  const pb::EffectsBatch* const batch = request.cmd->cmd.effects();
  if (batch != nullptr && batch->write_origin != pb::WriteOrigin::kNormal) {
    return fail(edge::permission_denied("wire ClientWrite accepts only WRITE_ORIGIN_NORMAL"));
  }
  const std::optional<HostedGroup> group = parts_.groups->find(request.group);
  if (!group) {
    return fail(edge::failed_precondition(
        fmt::format("group {} is not hosted on this node", request.group)));
  }
  group->propose(*request.cmd,
                 [reply = std::move(reply), is_meta = batch == nullptr](
                     const Result<Applied>& applied) { reply.answer(reply_to(applied, is_meta)); });
  return {};
}

// Checks the signature, if the command needs one.
edge::Result<> RaftTransportService::verify(const pb::ClientWriteReq& request) const {
  if (is_key_rotation(request)) {
    const auto authenticator = parts_.authenticator->get();
    if (!authenticator) {
      return fail(
          edge::unauthenticated("wire key rotation requires the existing cluster capability"));
    }
    return authenticator->verify(request);
  }
  if (!parts_.signs_every_write) return {};
  const auto authenticator = parts_.authenticator->get();
  if (!authenticator || !request.auth) {
    return fail(edge::unauthenticated("forwarded writes require the cluster capability"));
  }
  return authenticator->verify(request);
}

edge::Result<> RaftTransportService::fetch_snapshot(
    const pb::FetchSnapshotRequest& request,
    const edge::Writer<pb::RaftSnapshotChunk>& chunks) const {
  // The group compares the digest of what was read with that in its snapshot.
  const auto report = [&](const ImageDigest& content) {
    const auto inbox = parts_.groups->inbox(request.shard_id);
    if (inbox) inbox->post(msg::ImageServed{request.snapshot_id, content});
  };
  const auto lease = parts_.snapshots->begin_read(request.snapshot_id);
  if (!lease) {
    report({});
    return fail(lease.error().kind() == SnapshotStoreError::Kind::kNotStaged
                    ? edge::not_found(lease.error().message())
                    : edge::internal(lease.error().message()));
  }
  Blake3 hasher;
  uint64_t length = 0;
  bool is_closed = false;
  const auto sent =
      parts_.snapshots->read_into(request.snapshot_id, [&](ByteView data) -> IoResult<> {
        hasher.update(data);
        length += data.size();
        if (chunks.send({.data = Bytes(data)})) return {};
        is_closed = true;
        return fail(IoError::other("snapshot fetch stream closed"));
      });
  if (!is_closed) report({length, hasher.finalize()});
  if (!sent) return fail(edge::internal(sent.error().message()));
  return {};
}

}  // namespace kelbrant::raft
