#include "pack/mount/mount_manager.h"

#include <algorithm>
#include <optional>

#include "meta/packs.h"
#include "pack/fault.h"
#include "pack/mount/ready_mounts.h"

namespace kelbrant::pack {
namespace {

using Code = PackFault::Code;

constexpr float kDefaultTrust = 0.65F;

template <typename T>
kelbrant::Result<T, wire::Status> readable(kelbrant::Result<T> read) {
  if (read) return std::move(*read);
  return catalog_unreadable();
}

PackMountManager::Result<> check_group(std::string_view group_id) {
  if (group_id.empty() || group_id.size() > meta::kMaxMountGroupSize) {
    return refuse(Code::kMalformed);
  }
  return {};
}

PackMountManager::Result<pb::MetaReply> propose(const meta::MetaGroup& group,
                                                const pb::MetaCommand& command) {
  auto reply = group.proposer->propose_with_reply(command);
  if (reply) return std::move(*reply);
  return fail(wire::Status{wire::StatusCode::kUnavailable,
                           "Radizezur mount catalog is temporarily unavailable"});
}

}  // namespace

PackMountManager::Result<pb::PackMount> PackMountManager::mount(const pb::MountPackRequest& request,
                                                                std::string_view by_did) const {
  TRY(check_group(request.group_id));
  const float trust_weight = request.trust_weight.value_or(kDefaultTrust);
  const bool is_weight = trust_weight >= 0 && trust_weight <= 1;  // and so not NaN
  if (request.pack_cid.empty() || by_did.empty() || !is_weight) return refuse(Code::kMalformed);
  const pb::InstalledPack pack = TRY(read_ready(request.pack_cid));
  pb::PackMount mount{.group_id = request.group_id,
                      .pack_cid = pack.pack_cid,
                      .pack_scope_id = pack.pack_scope_id,
                      .enabled = true,
                      .trust_weight = trust_weight,
                      .mounted_at_us = clock_.now_us(),
                      .mounted_by_did = std::string(by_did),
                      .allow_procedures = request.allow_procedures};
  const auto reply = TRY(propose(*group_, pb::MetaCommand::put_pack_mount({.mount = mount})));
  const pb::PackMetaConflict* const conflict = reply.reply.pack_conflict();
  if (!conflict) return mount;
  if (conflict->existing_pack_cid.empty()) return too_many_mounts();
  // Somebody has begun to remove the pack meanwhile.
  return refuse(Code::kMountConflict);
}

PackMountManager::Result<> PackMountManager::unmount(const std::string& group_id,
                                                     const Bytes& cid) const {
  TRY(check_group(group_id));
  if (cid.empty()) return refuse(Code::kMalformed);
  TRY(propose(*group_,
              pb::MetaCommand::delete_pack_mount({.group_id = group_id, .pack_cid = cid})));
  return {};
}

PackMountManager::Result<pb::ListMountsResponse> PackMountManager::list_page(
    const pb::ListMountsRequest& request) const {
  constexpr uint32_t kMaxPage = 100;
  TRY(check_group(request.group_id));
  const uint32_t size = request.limit == 0 ? kMaxPage : std::min(request.limit, kMaxPage);
  const auto after =
      request.page_token.empty() ? std::nullopt : std::optional<ByteView>(request.page_token);
  meta::Txn txn = group_->store->begin();
  auto page = TRY(
      readable(meta::read_group_mounts_page(txn, *group_->store, request.group_id, after, size)));
  pb::ListMountsResponse reply{.mounts = std::move(page.mounts)};
  if (!page.done) reply.next_page_token = reply.mounts.back().pack_cid;
  return reply;
}

PackMountManager::Result<pb::InstalledPack> PackMountManager::read_ready(ByteView cid) const {
  meta::Txn txn = group_->store->begin();
  auto pack = TRY(readable(meta::read_installed_pack(txn, *group_->store, cid)));
  if (!pack || pack->state != pb::PackState::kReady || pack->pack_cid != cid) {
    return refuse(Code::kNotReady);
  }
  const auto binding =
      TRY(readable(meta::read_pack_scope(txn, *group_->store, pack->pack_scope_id)));
  if (!binding || binding->pack_scope_id != pack->pack_scope_id ||
      binding->pack_cid != pack->pack_cid) {
    return refuse(Code::kMountConflict);
  }
  return std::move(*pack);
}

}  // namespace kelbrant::pack
