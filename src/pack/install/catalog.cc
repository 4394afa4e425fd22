#include "pack/install/catalog.h"

#include "meta/packs.h"

namespace kelbrant::pack {
namespace {

constexpr auto kIncomplete = pb::PackErrorCode::kInstallIncomplete;

}  // namespace

InstallResult<std::optional<pb::InstalledPack>> PackCatalog::read_descriptor(ByteView cid) const {
  rivize::Txn txn = group_->store->begin();
  auto found = meta::read_installed_pack(txn, *group_->store, cid);
  if (!found) return kelbrant::fail(kIncomplete);
  return std::move(*found);
}

InstallResult<std::vector<std::string>> PackCatalog::groups_with_mount(ByteView cid) const {
  rivize::Txn txn = group_->store->begin();
  auto groups = meta::groups_with_mount(txn, *group_->store, cid);
  if (!groups) return kelbrant::fail(kIncomplete);
  return *std::move(groups);
}

InstallResult<> PackCatalog::check_scope(const pb::InstalledPack& pack) const {
  rivize::Txn txn = group_->store->begin();
  const auto binding = meta::read_pack_scope(txn, *group_->store, pack.pack_scope_id);
  if (!binding || !*binding || (*binding)->pack_cid != pack.pack_cid) {
    return kelbrant::fail(kIncomplete);
  }
  return {};
}

InstallResult<pb::InstalledPack> PackCatalog::reserve(pb::InstalledPack pack) const {
  rivize::Txn txn = group_->store->begin();
  const auto scope = meta::first_available_scope(txn, *group_->store, pack.pack_cid);
  if (!scope) return kelbrant::fail(kIncomplete);
  pack.pack_scope_id = *scope;
  pack.state = pb::PackState::kStaging;
  if (!TRY(propose(pb::MetaCommand::reserve_pack_install(
          {.installed_pack = pack,
           .scope_binding = pb::PackScopeBinding{*scope, pack.pack_cid}})))) {
    return kelbrant::fail(kIncomplete);
  }
  return pack;
}

InstallResult<> PackCatalog::put(const pb::InstalledPack& pack) const {
  if (!TRY(propose(pb::MetaCommand::put_installed_pack({.installed_pack = pack})))) {
    return kelbrant::fail(kIncomplete);
  }
  return {};
}

InstallResult<> PackCatalog::fail(pb::InstalledPack pack, pb::PackErrorCode why) const {
  pack.state = pb::PackState::kFailed;
  pack.error_code = name_of(why);
  return put(pack);
}

InstallResult<bool> PackCatalog::claim_deletion(const pb::InstalledPack& pack) const {
  pb::InstalledPack deleting = pack;
  deleting.state = pb::PackState::kDeleting;
  deleting.error_code.clear();
  return propose(pb::MetaCommand::claim_pack_deletion(
      {.deleting_pack = std::move(deleting), .expected_pack = pack}));
}

InstallResult<bool> PackCatalog::propose(const pb::MetaCommand& command) const {
  const auto reply = group_->proposer->propose_with_reply(command);
  if (!reply) return kelbrant::fail(kIncomplete);
  return reply->reply.pack_conflict() == nullptr;
}

}  // namespace kelbrant::pack
