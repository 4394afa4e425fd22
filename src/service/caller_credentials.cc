#include "service/caller_credentials.h"

#include <utility>

#include "authz/proofs/invocation.h"
#include "authz/proofs/proof_chain.h"
#include "base/clock.h"

namespace kelbrant::service {

CallerCredentials::CallerCredentials(const edge::Call& call) {
  if (auto invocation = call.metadata().binary(authz::kInvocationKey)) {
    invocation_ = std::move(*invocation);
  }
  if (const auto* verified = call.attachment<authz::VerifiedInvocation>()) {
    delegations_ = verified->delegations;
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

bool CallerCredentials::misses_delegations(const wire::Status& refusal) {
  return refusal.code == wire::StatusCode::kFailedPrecondition &&
         refusal.text.starts_with(authz::kMissingDelegations);
}

// The whole chain, as a peer takes only what it sees come from the custodian.
pb::PutDelegationsRequest CallerCredentials::to_put(const authz::ShownDelegations& delegations) {
  pb::PutDelegationsRequest request;
  for (const auto& delegation : delegations) request.delegations.push_back(*delegation);
  return request;
}

}  // namespace kelbrant::service
