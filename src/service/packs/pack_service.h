// What the methods of PackService have in common. A group of them is a file NAME_methods.cc beside
// this one, which takes this class and what else it needs from the node:
//
//   void pack_removal_methods(const Collaborators& node, edge::Routes& routes) {
//     const auto packs = node.packs;
//     if (!packs) return;
//     routes.add(pb::PackService::kRemovePack,
//                [packs, remover = node.pack_remover](...) ...
//   }
//
// Failures are `pack::PackFault`s, which `TRY` turns into statuses. A method for which the node
// lacks a part answers "pack is not ready".

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "authz/visibility.h"
#include "base/clock.h"
#include "base/threads/slots.h"
#include "base/threads/turns.h"
#include "edge/call.h"
#include "edge/status.h"
#include "pack/fault.h"
#include "pack/fetch/fetcher.h"
#include "pack/format/limits.h"
#include "pack/install/staging.h"
#include "pack/install/verify.h"
#include "pack/trust.h"
#include "raft/error.h"
#include "service/methods.h"

namespace kelbrant::service {

// In bytes, for the `operation_id` that a caller chooses.
inline constexpr size_t kMaxOperationId = 256;

struct PackServiceConfig {
  pack::PackLimits limits;            // can only tighten the built-in ones
  uint64_t max_chunk_bytes = 65'536;  // of an upload; likewise
  pack::FetchLimits fetch;            // for downloads; likewise
  pack::PackTrustResolver trust;
  ptrdiff_t max_verifications = 4;  // at once
  const Clock* clock = &Clock::system();
};

// Waits until this node's replica of the catalog shows all that was committed before the call.
class PackCatalogFreshness {
 public:
  virtual ~PackCatalogFreshness() = default;
  virtual raft::Result<> ensure_fresh() const = 0;
};

class PackService {
 public:
  // Without `freshness` the node has no catalog.
  explicit PackService(std::shared_ptr<const pack::StagingStore> staging,
                       std::shared_ptr<const PackCatalogFreshness> freshness = nullptr,
                       PackServiceConfig config = {});

  const PackServiceConfig& config() const { return config_; }

  // Holds the files on their way in and out.
  const pack::StagingStore& staging() const { return *staging_; }

  // To be called before the catalog is read. UNAVAILABLE if that could show old rows.
  edge::Result<> ensure_catalog_fresh() const;

  // The group's trust policy for packs that this caller brings. PERMISSION_DENIED for a caller
  // without a verified right to the group.
  edge::Result<pack::PackTrustPolicy> recipient_trust(const edge::Call& call,
                                                      std::string_view group_id) const;

  // Verifies a received file (pack/install/verify.h), once it is the caller's turn.
  edge::Result<pack::VerifiedStagedPack> verify(const edge::Call& call,
                                                const pack::StagedArtifact& artifact,
                                                const pack::PackTrustPolicy& policy,
                                                bool require_attestation) const;

 private:
  const std::shared_ptr<const pack::StagingStore> staging_;
  const PackServiceConfig config_;
  const std::shared_ptr<const PackCatalogFreshness> freshness_;
  mutable Turns turns_;  // of the calls of one caller
  mutable Slots verifications_;
};

// The node's limits, further lowered by those that a request names. 0 names none.
template <typename Request>
pack::PackLimits requested_limits(pack::PackLimits limits, const Request& request) {
  const auto lower = [](auto& limit, auto requested) {
    if (requested != 0 && requested < limit) limit = requested;
  };
  lower(limits.max_artifact_bytes, request.max_bytes);
  if constexpr (requires { request.max_frames; }) {
    lower(limits.max_uncompressed_bytes, request.max_uncompressed_bytes);
    lower(limits.max_total_uncompressed_bytes, request.max_uncompressed_bytes);
    lower(limits.max_frames, request.max_frames);
  }
  lower(limits.max_properties, request.max_properties);
  lower(limits.max_references, request.max_references);
  lower(limits.max_text_bytes, request.max_text_bytes);
  lower(limits.max_evidence_item_bytes, request.max_evidence_item_bytes);
  return limits;
}

// Whether the caller's rights cover this pack. Rights that are pinned to packs are good for no
// others.
edge::Result<> require_pack_authority(const edge::Call& call, ByteView pack_cid);

// Only an access gate can tell which groups a caller has.
edge::Result<const authz::VisibilityFilter*> verified_caller(const edge::Call& call,
                                                             std::string_view method);

// Whether the caller may act for this group.
edge::Result<> require_group_authority(const authz::VisibilityFilter& caller,
                                       std::string_view group_id);

}  // namespace kelbrant::service
