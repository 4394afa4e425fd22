#include "service/packs/pack_service.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "authz/proofs/verified_invocation.h"
#include "base/threads/computing_turn.h"
#include "graph/group_name.h"
#include "service/group_call.h"

namespace kelbrant::service {
namespace {

PackServiceConfig tightened(PackServiceConfig config) {
  config.limits = config.limits.at_most_defaults();
  config.max_chunk_bytes = std::min(config.max_chunk_bytes, PackServiceConfig().max_chunk_bytes);
  return config;
}

}  // namespace

PackService::PackService(std::shared_ptr<const pack::StagingStore> staging,
                         std::shared_ptr<const PackCatalogFreshness> freshness,
                         PackServiceConfig config)
    : staging_(std::move(staging)),
      config_(tightened(std::move(config))),
      freshness_(std::move(freshness)),
      verifications_(config_.max_verifications) {}

edge::Result<> PackService::ensure_catalog_fresh() const {
  if (!freshness_) {
    return fail(edge::unavailable("Radizezur catalog freshness barrier is not configured"));
  }
  if (const auto fresh = freshness_->ensure_fresh(); !fresh) {
    return fail(edge::unavailable(fmt::format(
        "Radizezur catalog freshness could not be established: {}", fresh.error().message())));
  }
  return {};
}

edge::Result<pack::PackTrustPolicy> PackService::recipient_trust(const edge::Call& call,
                                                                 std::string_view group_id) const {
  const auto* caller = call.attachment<authz::VisibilityFilter>();
  const pack::PackTrustPolicy* policy =
      caller && !group_id.empty() && caller->covers_group(group_id)
          ? config_.trust.resolve(group_id)
          : nullptr;
  if (!policy) return fail(edge::permission_denied("recipient pack policy is unavailable"));
  return *policy;
}

edge::Result<pack::VerifiedStagedPack> PackService::verify(const edge::Call& call,
                                                           const pack::StagedArtifact& artifact,
                                                           const pack::PackTrustPolicy& policy,
                                                           bool require_attestation) const {
  // It may take seconds, so nobody has more than one of the few places.
  const Bytes caller(ComputingTurn::caller());
  const Turns::Turn turn(turns_, caller);
  const Slots::Slot slot = verifications_.wait(caller);
  TRY(check_waiting(call));
  const uint64_t now_s = std::max<int64_t>(config_.clock->now_ms() / 1000, 0);
  return pack::verify_staged(artifact, require_attestation, policy, now_s);
}

edge::Result<> require_pack_authority(const edge::Call& call, ByteView pack_cid) {
  const auto* invocation = call.attachment<authz::VerifiedInvocation>();
  if (!invocation || invocation->covers_pack_cid(pack_cid)) return {};
  return fail(edge::permission_denied("Pack CID is outside caller authority"));
}

edge::Result<const authz::VisibilityFilter*> verified_caller(const edge::Call& call,
                                                             std::string_view method) {
  if (const auto* caller = call.attachment<authz::VisibilityFilter>()) return caller;
  return fail(edge::permission_denied(fmt::format("{} requires verified group authority", method)));
}

edge::Result<> require_group_authority(const authz::VisibilityFilter& caller,
                                       std::string_view group_id) {
  if (group_id.empty() || !graph::is_group_name(group_id)) {
    return pack::refuse(pack::PackFault::Code::kMalformed);
  }
  if (!caller.covers_group(group_id)) {
    return fail(edge::permission_denied("destination group is outside caller visibility"));
  }
  return {};
}

}  // namespace kelbrant::service
