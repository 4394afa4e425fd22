#include "pack/mount/ready_mounts.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "base/log.h"
#include "base/text/hex.h"
#include "graph/apply/marker.h"
#include "meta/packs.h"
#include "wire/codec.h"

namespace kelbrant::pack {
namespace {

using meta::kMaxMounts;
using storage::Key;

constexpr size_t kMaxKnownGroups = 10'000;

void audit(ByteView key, const pb::PackMount& mount, std::string_view reason) {
  constexpr size_t kShown = 8;
  log_line(
      "pack-catalog-audit level=WARN reason={} group_id={} pack_scope_id={} cid_prefix={} "
      "key_prefix={}",
      reason, mount.group_id, mount.pack_scope_id,
      to_hex(ByteView(mount.pack_cid).substr(0, kShown)), to_hex(key.substr(0, kShown)));
}

bool is_weight(float weight) { return weight >= 0 && weight <= 1; }  // and so not NaN

// Resolves the mounts of one group to their packs.
class Resolver {
 public:
  Resolver(meta::Txn& txn, const meta::Store& catalog, std::string_view group_id)
      : txn_(txn), catalog_(catalog), group_id_(group_id) {}

  // Nothing if the mount cannot be used.
  kelbrant::Result<std::optional<ReadyMount>> resolve(const meta::RawPackMountRow& row) const {
    const Key key = TRY(meta::pack_mount_key(group_id_, row.cid));
    auto mount = wire::decode<pb::PackMount>(row.value);
    if (!mount) {
      audit(key.view(), {.group_id = std::string(group_id_), .pack_cid = row.cid},
            "MalformedMount");
      return std::nullopt;
    }
    if (mount->group_id != group_id_ || mount->pack_cid != row.cid) {
      audit(key.view(), *mount, "MountKeyValueMismatch");
      return std::nullopt;
    }
    if (!mount->enabled) return std::nullopt;
    if (!is_weight(mount->trust_weight)) {
      audit(key.view(), *mount, "InvalidTrustWeight");
      return std::nullopt;
    }
    auto pack = TRY(read_pack(*mount));
    if (!pack || !TRY(owns_scope(*mount))) return std::nullopt;
    return ReadyMount{std::move(*mount), std::move(pack)};
  }

 private:
  kelbrant::Result<std::shared_ptr<const pb::InstalledPack>> read_pack(
      const pb::PackMount& mount) const {
    const auto refuse = [&](std::string_view reason) {
      audit(meta::installed_pack_key(mount.pack_cid).view(), mount, reason);
      return nullptr;
    };
    const auto row = TRY(meta::read_installed_pack_bytes(txn_, catalog_, mount.pack_cid));
    if (!row) return refuse("DescriptorMissing");
    auto pack = wire::decode<pb::InstalledPack>(*row);
    if (!pack) return refuse("MalformedDescriptor");
    if (pack->state != pb::PackState::kReady) return refuse("DescriptorNotReady");
    if (pack->pack_cid != mount.pack_cid || pack->pack_scope_id != mount.pack_scope_id) {
      return refuse("DescriptorMismatch");
    }
    return std::make_shared<const pb::InstalledPack>(std::move(*pack));
  }

  kelbrant::Result<bool> owns_scope(const pb::PackMount& mount) const {
    const auto refuse = [&](std::string_view reason) {
      audit(meta::pack_scope_key(mount.pack_scope_id).view(), mount, reason);
      return false;
    };
    const auto row = TRY(meta::read_pack_scope_bytes(txn_, catalog_, mount.pack_scope_id));
    if (!row) return refuse("ScopeBindingMissing");
    const auto binding = wire::decode<pb::PackScopeBinding>(*row);
    if (!binding) return refuse("MalformedScopeBinding");
    if (binding->pack_scope_id != mount.pack_scope_id || binding->pack_cid != mount.pack_cid) {
      return refuse("ScopeBindingMismatch");
    }
    return true;
  }

  meta::Txn& txn_;
  const meta::Store& catalog_;
  const std::string_view group_id_;
};

}  // namespace

std::unexpected<wire::Status> catalog_unreadable() {
  return fail(wire::Status{wire::StatusCode::kInternal, "reading the Radizezur catalog failed"});
}

std::unexpected<PackFault> too_many_mounts() {
  return refuse({PackFault::Code::kLimitExceeded, kMaxMounts + 1, kMaxMounts});
}

ReadyMounts::Result<ReadyMounts::Mounts> ReadyMounts::of_group(std::string_view group_id) const {
  // Read this before the rows: cached rows may be newer than their index, but never older.
  const auto applied = graph::read_applied_index(*catalog_, meta::kMetaShard);
  if (!applied) return catalog_unreadable();
  {
    const MutexLock lock(mutex_);
    if (applied_ != *applied) {
      resolved_.clear();
      applied_ = *applied;
    }
    if (const auto known = resolved_.find(group_id); known != resolved_.end()) return known->second;
  }
  Mounts mounts = TRY(resolve(group_id));
  const MutexLock lock(mutex_);
  // Cache nothing while a snapshot replaces the catalog, when its index reads 0.
  if (applied_ == *applied && *applied != 0) {
    if (resolved_.size() >= kMaxKnownGroups) resolved_.clear();
    resolved_.emplace(group_id, mounts);
  }
  return mounts;
}

ReadyMounts::Result<ReadyMounts::Mounts> ReadyMounts::resolve(std::string_view group_id) const {
  meta::Txn txn = catalog_->begin();
  const auto page =
      meta::read_group_mount_raw_rows_page(txn, *catalog_, group_id, std::nullopt, kMaxMounts + 1);
  if (!page) return catalog_unreadable();
  if (page->rows.size() > kMaxMounts) return too_many_mounts();
  const Resolver resolver(txn, *catalog_, group_id);
  std::vector<ReadyMount> mounts;
  for (const meta::RawPackMountRow& row : page->rows) {
    auto mount = resolver.resolve(row);
    if (!mount) return catalog_unreadable();
    if (*mount) mounts.push_back(std::move(**mount));
  }
  return std::make_shared<const std::vector<ReadyMount>>(std::move(mounts));
}

ReadyMounts::Result<MountedScopes> ReadyMounts::of_groups(
    std::span<const std::string> group_ids) const {
  MountedScopes scopes;
  for (const std::string& group_id : std::set(group_ids.begin(), group_ids.end())) {
    // Keep the list alive during the loop: other threads may drop it from the cache.
    const Mounts mounts = TRY(of_group(group_id));
    for (const ReadyMount& found : *mounts) {
      const auto [place, is_new] = scopes.try_emplace(found.mount.pack_scope_id, found);
      if (is_new) {
        if (scopes.size() > kMaxMounts) return too_many_mounts();
        continue;
      }
      pb::PackMount& mount = place->second.mount;
      mount.trust_weight = std::min(mount.trust_weight, found.mount.trust_weight);
      mount.allow_procedures = mount.allow_procedures && found.mount.allow_procedures;
    }
  }
  return scopes;
}

}  // namespace kelbrant::pack
