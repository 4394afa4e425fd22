#include "service/caller_credentials.h"

#include <utility>

#include "authz/proofs/invocation.h"
#include "authz/proofs/proof_chain.h"
#include "base/clock.h"
#include "base/hash/cid.h"

namespace kelbrant::service {

CallerCredentials::CallerCredentials(const edge::Call& call,
                                     std::shared_ptr<const authz::DelegationStore> delegations)
    : delegations_(std::move(delegations)) {
  if (auto invocation = call.metadata().binary(authz::kInvocationKey)) {
    invocation_ = std::move(*invocation);
  }
}

wire::CallOptions CallerCredentials::with_invocation(wire::CallOptions options) const {
  if (invocation_) options.metadata.emplace_back(authz::kInvocationKey, *invocation_);
  return options;
}

edge::Result<> CallerCredentials::check_expiry() const {
  if (!invocation_) return {};
  const auto invocation = authz::Invocation::decode(*invocation_);
  if (!invocation) return {};
  return authz::check_expiry(invocation->expires_s,
                             static_cast<uint64_t>(Clock::system().now_ms()));
}

bool CallerCredentials::put_missing(const wire::Channel& peer, const wire::CallOptions& options,
                                    const wire::Status& refusal) const {
  if (!delegations_ || !invocation_ || refusal.code != wire::StatusCode::kFailedPrecondition ||
      !refusal.text.starts_with(authz::kMissingDelegations)) {
    return false;
  }
  // The whole chain, as the peer takes only what it sees come from the custodian.
  const auto invocation = authz::Invocation::decode(*invocation_);
  if (!invocation) return false;
  pb::PutDelegationsRequest request;
  for (const Cid& cid : invocation->proofs) {
    Bytes key = cid.to_bytes();
    std::optional<Bytes> envelope = delegations_->find(key);
    if (!envelope) return false;
    request.delegations.push_back({std::move(key), std::move(*envelope)});
  }
  return peer
      .call(pb::DelegationService::kPut, request,
            {.timeout = options.timeout, .stop = options.stop})
      .has_value();
}

}  // namespace kelbrant::service
