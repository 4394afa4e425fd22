// GetPack and ListPacks. A caller sees the packs that its group has mounted. One whose rights are
// pinned to a pack sees no other, and gets that one in any state.

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "authz/proofs/invocation.h"
#include "authz/proofs/verified_invocation.h"
#include "meta/meta_group.h"
#include "meta/packs.h"
#include "pack/mount/ready_mounts.h"
#include "service/packs/pack_service.h"

namespace kelbrant::service {
namespace {

using Code = pack::PackFault::Code;

// The requests name no group: it is the one that the caller has signed.
edge::Result<std::string> group_of(const edge::Call& call) {
  const auto* caller = TRY(verified_caller(call, "Pack read"));
  const auto token = call.metadata().binary(authz::kInvocationKey);
  if (token && *token) {
    const auto invocation = authz::Invocation::decode(**token);
    const std::string* group = invocation ? invocation->string_argument("group_id") : nullptr;
    if (group && !group->empty()) {
      TRY(require_group_authority(*caller, *group));
      return *group;
    }
  }
  return fail(edge::permission_denied(
      "Pack read requires verified group authority: the invocation has no argument group_id"));
}

class PackCatalog {
 public:
  explicit PackCatalog(const Collaborators& node)
      : service_(node.packs), meta_(node.meta), mounts_(node.ready_mounts) {}

  edge::Result<pb::InstalledPack> get(const edge::Call& call, const pb::GetPackRequest& request) {
    if (request.pack_cid.empty()) return pack::refuse(Code::kMalformed);
    const auto* invocation = call.attachment<authz::VerifiedInvocation>();
    if (invocation && invocation->allows_unmounted_pack_cid(request.pack_cid)) {
      TRY(check_readable());
      return read_unmounted(request.pack_cid);
    }
    TRY(require_pack_authority(call, request.pack_cid));
    const auto mounts = TRY(mounted(call));
    for (const pack::ReadyMount& mount : *mounts) {
      if (mount.pack->pack_cid == request.pack_cid) return *mount.pack;
    }
    return pack::refuse(Code::kNotReady);
  }

  edge::Result<pb::ListPacksResponse> list(const edge::Call& call,
                                           const pb::ListPacksRequest& request) {
    constexpr size_t kMaxPage = 100;
    const size_t page = request.limit == 0 ? kMaxPage : std::min<size_t>(request.limit, kMaxPage);
    const auto mounts = TRY(mounted(call));
    pb::ListPacksResponse reply;
    // The token is the last CID that the caller has; its pack need not exist any more.
    for (const pack::ReadyMount& mount : *mounts) {
      if (!request.page_token.empty() && mount.pack->pack_cid <= request.page_token) continue;
      if (!require_pack_authority(call, mount.pack->pack_cid)) continue;
      if (reply.packs.size() == page) {
        reply.next_page_token = reply.packs.back().pack_cid;
        break;
      }
      reply.packs.push_back(*mount.pack);
    }
    return reply;
  }

 private:
  edge::Result<> check_readable() const {
    TRY(service_->ensure_catalog_fresh());
    if (!meta_ || !mounts_) return pack::refuse(Code::kNotReady);
    return {};
  }

  edge::Result<pack::ReadyMounts::Mounts> mounted(const edge::Call& call) const {
    const std::string group = TRY(group_of(call));
    TRY(check_readable());
    return mounts_->of_group(group);
  }

  edge::Result<pb::InstalledPack> read_unmounted(ByteView cid) const {
    rivize::Txn txn = meta_->store->begin();
    auto pack = meta::read_installed_pack(txn, *meta_->store, cid);
    if (!pack) return pack::catalog_unreadable();
    if (!*pack || (*pack)->pack_cid != cid) return pack::refuse(Code::kNotReady);
    return std::move(**pack);
  }

  const std::shared_ptr<const PackService> service_;
  const std::shared_ptr<const meta::MetaGroup> meta_;
  const std::shared_ptr<const pack::ReadyMounts> mounts_;
};

}  // namespace

void pack_catalog_methods(const Collaborators& node, edge::Routes& routes) {
  if (!node.packs) return;
  const auto catalog = std::make_shared<PackCatalog>(node);
  routes.add(pb::PackService::kGetPack, [catalog](edge::Call& call, const auto& request) {
    return catalog->get(call, request);
  });
  routes.add(pb::PackService::kListPacks, [catalog](edge::Call& call, const auto& request) {
    return catalog->list(call, request);
  });
}

}  // namespace kelbrant::service
