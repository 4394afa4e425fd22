// What a gate has learned of a caller besides what it may see. Attached to each call that it
// admits.

#pragma once

#include <functional>
#include <set>

#include "authz/proofs/command.h"
#include "base/bytes.h"

namespace kelbrant::authz {

struct VerifiedInvocation {
  // Whether the custodian has pinned the caller's rights to this pack, by its binary CID: then the
  // caller may use it although none of its groups has it mounted.
  bool allows_unmounted_pack_cid(ByteView cid) const { return pinned_packs.contains(cid); }

  // Whether the caller's rights are good for this pack. Those that somebody has pinned to packs are
  // good for no others, whatever the caller asks for.
  bool covers_pack_cid(ByteView cid) const {
    return only_packs.empty() || only_packs.contains(cid);
  }

  Command command;
  std::set<Bytes, std::less<>> pinned_packs;
  std::set<Bytes, std::less<>> only_packs;
};

}  // namespace kelbrant::authz
