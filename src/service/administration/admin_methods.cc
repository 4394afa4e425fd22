// Revocations, dream policies and sealing keys: what an operator tells the whole cluster at once.

#include <algorithm>
#include <limits>
#include <memory>
#include <string_view>
#include <utility>

#include <fmt/core.h>

#include "authz/proofs/delegation.h"
#include "base/clock.h"
#include "meta/meta_keyring.h"
#include "meta/newest_state.h"
#include "service/group_call.h"
#include "service/methods.h"
#include "wire/pb/admin.h"

namespace kelbrant::service {
namespace {

using pb::AdminService;

class ClusterPolicy {
 public:
  explicit ClusterPolicy(std::shared_ptr<const meta::MetaGroup> meta) : meta_(std::move(meta)) {}

  edge::Result<pb::RevokeResponse> revoke(pb::RevokeRequest request) const {
    TRY(require(!request.cid.empty(), "cid is required"));
    // With another form of the CID, the revocation would be recorded and have no effect.
    TRY(require(authz::is_delegation_cid(request.cid),
                "cid must be the binary CID of a delegation"));
    const int64_t now_us = Clock::system().now_us();
    TRY(record("revocation", pb::MetaCommand::revoke({.cid = std::move(request.cid),
                                                      .revoked_at_us = now_us,
                                                      .reason = std::move(request.reason)})));
    return pb::RevokeResponse{.revoked_at_us = now_us};
  }

  edge::Result<pb::SetGroupPolicyResponse> set_group_policy(
      pb::SetGroupPolicyRequest request) const {
    TRY(require(!request.group_id.empty(), "group_id is required"));
    pb::GroupPolicy policy{.group_id = std::move(request.group_id),
                           .mutability = request.mutability,
                           .budget = request.budget};
    TRY(record("set_group_policy", pb::MetaCommand::set_group_policy({.policy = policy})));
    return pb::SetGroupPolicyResponse{.policy = std::move(policy)};
  }

  edge::Result<pb::RotateNodeKeyResponse> rotate_node_key(pb::RotateNodeKeyRequest request) const {
    TRY(require(request.key_id >= 1 && request.key_id <= std::numeric_limits<uint16_t>::max(),
                "key_id must be in 1..=65535 (it rides the 2-byte sealed header)"));
    if (request.key.empty()) request.key = as_view(meta::random_node_key());
    TRY(require(request.key.size() == sizeof(Blake3Key), "key must be exactly 32 bytes"));
    const pb::MetaReply reply = TRY(
        record("key rotation",
               pb::MetaCommand::rotate_node_key({.key_id = request.key_id, .key = request.key})));
    if (reply.reply.conflict()) {
      return fail(edge::already_exists(fmt::format("key_id {} is already in use", request.key_id)));
    }
    return pb::RotateNodeKeyResponse{.active_key_id = request.key_id};
  }

 private:
  edge::Result<pb::MetaReply> record(std::string_view name, const pb::MetaCommand& command) const {
    if (!meta_) {
      return fail(edge::failed_precondition(
          fmt::format("no live meta group on this node to record the {}", name)));
    }
    return meta::propose(*meta_, fmt::format("meta {} proposal failed", name), command,
                         edge::StatusCode::kUnavailable);
  }

  const std::shared_ptr<const meta::MetaGroup> meta_;  // null without a cluster
};

}  // namespace

void admin_methods(const Collaborators& node, edge::Routes& routes) {
  const ClusterPolicy policy(node.meta);
  routes.add(AdminService::kRevoke, [policy](const edge::Call&, auto request) {
    return policy.revoke(std::move(request));
  });
  routes.add(AdminService::kSetGroupPolicy, [policy](const edge::Call&, auto request) {
    return policy.set_group_policy(std::move(request));
  });
  routes.add(AdminService::kRotateNodeKey, [policy](const edge::Call&, auto request) {
    return policy.rotate_node_key(std::move(request));
  });
}

}  // namespace kelbrant::service
