// The command of a verified caller, and the packs to which its rights are pinned. The gate attaches
// one to each call that it admits, beside the `VisibilityFilter`.

#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "authz/proofs/command.h"
#include "authz/proofs/delegation.h"
#include "base/bytes.h"
#include "wire/pb/delegation.h"

namespace kelbrant::authz {

// The packs, by binary CID, to which somebody in the caller's chain of proofs has pinned its
// rights, and whether the custodian itself has.
using PinnedPacks = std::map<Bytes, bool, std::less<>>;

// The caller's chain of proofs, as other nodes need it to let the caller in.
using ShownDelegations = std::vector<std::shared_ptr<const pb::DelegationEnvelope>>;

struct VerifiedInvocation {
  // Whether the custodian has pinned the caller's rights to this pack: then the caller may use it
  // although none of its groups has it mounted.
  bool allows_unmounted_pack_cid(ByteView cid) const {
    const auto pinned = pinned_packs.find(cid);
    return pinned != pinned_packs.end() && pinned->second;
  }

  // Whether the caller's rights cover this pack. Rights that are pinned to packs cover no others,
  // nor a request that names none; unpinned rights cover all.
  bool covers_pack_cid(ByteView cid) const {
    return pinned_packs.empty() || (!cid.empty() && pinned_packs.contains(cid));
  }

  Command command;
  PinnedPacks pinned_packs;
  Origin origin;  // of the caller's rights
  ShownDelegations delegations;
};

}  // namespace kelbrant::authz
