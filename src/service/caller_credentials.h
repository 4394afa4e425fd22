// Asks other nodes on behalf of a caller. They check the caller's rights themselves, so each needs
// the caller's invocation, and the delegations that it refers to:
//
//   const CallerCredentials caller(call, node.delegations);
//   auto reply = caller.ask(peer, {.timeout = 5s}, [&](const wire::CallOptions& options) {
//     return peer.call(pb::LogService::kGetLogs, request, options);
//   });

#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "authz/proofs/delegation_store.h"
#include "base/bytes.h"
#include "edge/call.h"
#include "wire/client/channel.h"

namespace kelbrant::service {

// May outlive the call.
class CallerCredentials {
 public:
  // `delegations` is null on a node without a cluster, where callers need no credentials.
  CallerCredentials(const edge::Call& call,
                    std::shared_ptr<const authz::DelegationStore> delegations);

  // What `request` returns when it is given the options with the caller's invocation. If the peer
  // misses delegations, it gets those of this node, and the request is repeated once. A stream is
  // refused at its first message, so `request` has to read that.
  template <typename Request>
  auto ask(const wire::Channel& peer, wire::CallOptions options, Request&& request) const {
    options = with_invocation(std::move(options));
    auto reply = request(std::as_const(options));
    if (!reply && put_missing(peer, options, reply.error()))
      reply = request(std::as_const(options));
    return reply;
  }

  // For a call to a peer that is known to have the delegations.
  wire::CallOptions with_invocation(wire::CallOptions options) const;

  // Fails once the caller's invocation has expired, so that no peer accepts it any more.
  edge::Result<> check_expiry() const;

 private:
  // Whether the refusal was for missing delegations, and the peer has them now.
  bool put_missing(const wire::Channel& peer, const wire::CallOptions& options,
                   const wire::Status& refusal) const;

  std::optional<Bytes> invocation_;
  std::shared_ptr<const authz::DelegationStore> delegations_;
};

}  // namespace kelbrant::service
