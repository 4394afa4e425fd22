// RemovePack. Only callers whom the custodian has given this very pack may remove it, whatever
// groups they have.

#include "authz/proofs/verified_invocation.h"
#include "base/hash/cid.h"
#include "pack/installed/remover.h"
#include "service/packs/pack_service.h"

namespace kelbrant::service {
namespace {

using Code = pack::PackFault::Code;

edge::Result<pb::RemovePackResponse> remove(const PackService& packs,
                                            const pack::PackRemover* remover,
                                            const edge::Call& call,
                                            const pb::RemovePackRequest& request) {
  if (request.pack_cid.empty()) return pack::refuse(Code::kMalformed);
  const auto* invocation = call.attachment<authz::VerifiedInvocation>();
  if (!invocation || !invocation->allows_unmounted_pack_cid(request.pack_cid)) {
    return fail(edge::permission_denied("Pack CID is outside caller authority"));
  }
  TRY(packs.ensure_catalog_fresh());
  if (!remover) return pack::refuse(Code::kNotReady);
  if (request.operation_id.empty() || request.operation_id.size() > kMaxOperationId ||
      !Cid::from_bytes(request.pack_cid)) {
    return pack::refuse(Code::kMalformed);
  }
  pb::InstalledPack removed = TRY(remover->remove(request.pack_cid));
  return pb::RemovePackResponse{std::move(removed.pack_cid), removed.state};
}

}  // namespace

void pack_removal_methods(const Collaborators& node, edge::Routes& routes) {
  const auto packs = node.packs;
  if (!packs) return;
  routes.add(
      pb::PackService::kRemovePack,
      [packs, remover = node.pack_remover](edge::Call& call, const pb::RemovePackRequest& request) {
        return remove(*packs, remover.get(), call, request);
      });
}

}  // namespace kelbrant::service
