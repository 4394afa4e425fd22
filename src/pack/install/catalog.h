// The cluster's catalog of packs, for the code that installs, removes and repairs them. The meta
// group only accepts valid transitions of a row's state (docs/meta.md).
//
// Every failure is kInstallIncomplete: trying again may succeed.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "meta/meta_group.h"
#include "pack/fault.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class PackCatalog {
 public:
  explicit PackCatalog(std::shared_ptr<const meta::MetaGroup> group) : group_(std::move(group)) {}

  // Reads this node's replica, which may be behind. `cid` is always the CID in its 36 bytes.
  InstallResult<std::optional<pb::InstalledPack>> read_descriptor(ByteView cid) const;
  InstallResult<std::vector<std::string>> groups_with_mount(ByteView cid) const;
  // Fails unless the pack alone owns the scope that its row names.
  InstallResult<> check_scope(const pb::InstalledPack& pack) const;

  // Gives a new pack its row, and a scope that no other pack has, and returns the row.
  InstallResult<pb::InstalledPack> reserve(pb::InstalledPack pack) const;

  // Writes the next state of a pack's row, of which only the state, the progress and the error may
  // change. A row that somebody else has moved on is left alone, and that is a failure.
  InstallResult<> put(const pb::InstalledPack& pack) const;
  InstallResult<> fail(pb::InstalledPack pack, pb::PackErrorCode why) const;

  // Marks a ready or failed pack as being deleted, which cannot be undone. False if the row has
  // changed since it was read, or a group has mounted the pack.
  InstallResult<bool> claim_deletion(const pb::InstalledPack& pack) const;

  const meta::MetaGroup& group() const { return *group_; }

 private:
  // False for a conflict.
  InstallResult<bool> propose(const pb::MetaCommand& command) const;

  const std::shared_ptr<const meta::MetaGroup> group_;
};

}  // namespace kelbrant::pack
