// PrepareMountUpdate and ConfirmMountUpdate, which move a group from one version of a pack to
// another, and DiffPacks, which compares any two that the caller has been given.

#include <functional>
#include <memory>
#include <string_view>

#include <fmt/core.h>

#include "authz/proofs/verified_invocation.h"
#include "service/packs/pack_updates.h"

namespace kelbrant::service {
namespace {

using Code = pack::PackFault::Code;

class Handlers {
 public:
  explicit Handlers(const Collaborators& node)
      : service_(node.packs), updates_(node.pack_updates) {}

  edge::Result<pb::PackUpdatePreview> prepare(edge::Call& call,
                                              const pb::PrepareMountUpdateRequest& request) const {
    TRY(check_rights(call, "PrepareMountUpdate", request));
    return TRY(ready_updates())->prepare(request, call.stop_token());
  }

  edge::Result<pb::PackMount> confirm(const edge::Call& call,
                                      const pb::ConfirmMountUpdateRequest& request) const {
    TRY(check_rights(call, "ConfirmMountUpdate", request));
    return TRY(ready_updates())->confirm(request);
  }

  edge::Result<pb::PackDiff> diff(edge::Call& call, const pb::DiffPacksRequest& request) const {
    if (request.base_pack_cid.empty() || request.target_pack_cid.empty()) {
      return pack::refuse(Code::kMalformed);
    }
    const auto* invocation = call.attachment<authz::VerifiedInvocation>();
    if (!invocation || !invocation->allows_unmounted_pack_cid(request.base_pack_cid) ||
        !invocation->allows_unmounted_pack_cid(request.target_pack_cid)) {
      return fail(edge::permission_denied("Pack CID is outside caller authority"));
    }
    return TRY(ready_updates())->diff(request, call.stop_token());
  }

 private:
  // An update shows both packs, and unmounts the current one.
  static edge::Result<> check_rights(const edge::Call& call, std::string_view method,
                                     const auto& request) {
    TRY(require_group_authority(*TRY(verified_caller(call, method)), request.group_id));
    TRY(require_pack_authority(call, request.current_pack_cid));
    return require_pack_authority(call, request.target_pack_cid);
  }

  edge::Result<PackUpdates*> ready_updates() const {
    TRY(service_->ensure_catalog_fresh());
    if (!updates_) return pack::refuse(Code::kNotReady);
    return updates_.get();
  }

  const std::shared_ptr<const PackService> service_;
  const std::shared_ptr<PackUpdates> updates_;
};

}  // namespace

void pack_update_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.packs) return;
  const Handlers handlers(node);
  routes.add(pb::PackService::kPrepareMountUpdate, std::bind_front(&Handlers::prepare, handlers));
  routes.add(pb::PackService::kConfirmMountUpdate, std::bind_front(&Handlers::confirm, handlers));
  routes.add(pb::PackService::kDiffPacks, std::bind_front(&Handlers::diff, handlers));
}

}  // namespace kelbrant::service
