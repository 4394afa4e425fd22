// The cluster's catalog of packs, as those who install, remove and repair them use it. A row moves
// from state to state; the meta group refuses any other change (docs/meta.md).
//
// Every failure is kInstallIncomplete: whoever asks again may succeed.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "base/bytes.h"
#include "meta/meta_group.h"
#include "pack/fault.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

class PackCatalog {
 public:
  explicit PackCatalog(std::shared_ptr<const meta::MetaGroup> group) : group_(std::move(group)) {}

  // As this node's replica has it, which may be behind. Packs go by the 36 bytes of their CID.
  InstallResult<std::optional<pb::InstalledPack>> read_descriptor(ByteView cid) const;
  InstallResult<uint64_t> mount_count(ByteView cid) const;
  // Fails unless the pack alone owns the scope that its row names.
  InstallResult<> check_scope(const pb::InstalledPack& pack) const;

  // Gives a new pack its row, and a scope that no other pack has, and returns the row.
  InstallResult<pb::InstalledPack> reserve(pb::InstalledPack pack) const;

  // Writes the next state of a pack's row, of which only the state, the progress and the error may
  // change. A row that somebody else has moved on is left alone, and that is a failure.
  InstallResult<> put(const pb::InstalledPack& pack) const;
  InstallResult<> fail(pb::InstalledPack pack, pb::PackErrorCode why) const;

  // Turns a ready or failed pack into one that is being deleted, for good. False if the row is no
  // longer the one given, or somebody has mounted the pack.
  InstallResult<bool> claim_deletion(const pb::InstalledPack& pack) const;

  const meta::MetaGroup& group() const { return *group_; }

 private:
  // False for a conflict.
  InstallResult<bool> propose(const pb::MetaCommand& command) const;

  const std::shared_ptr<const meta::MetaGroup> group_;
};

}  // namespace kelbrant::pack
