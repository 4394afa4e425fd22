// Whether a caller's delegations allow what the caller asks for. The signatures have been checked.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "authz/proofs/delegation.h"
#include "authz/proofs/invocation.h"
#include "authz/proofs/verified_invocation.h"
#include "base/bytes.h"
#include "edge/status.h"

namespace kelbrant::authz {

struct Proof {
  Delegation delegation;

  // Whether the custodian's key made the signature, as itself or for a group or document.
  bool is_by_custodian = false;
};

// In the order in which the invocation names them.
using Proofs = std::vector<std::shared_ptr<const Proof>>;

// From the subject, or from the custodian in its place, each must pass on to the next and the last
// to the caller; and each must allow this subject, command and arguments.
edge::Result<> check_structure(const Invocation& invocation, const Proofs& proofs);

// What is not valid yet may be early by a minute, since clocks differ. What has expired may not be
// late.
edge::Result<> check_times(const Invocation& invocation, const Proofs& proofs, uint64_t now_ms);

PinnedPacks pinned_packs(const Invocation& invocation, const Proofs& proofs);

// The conditions that pin a delegation to packs. One of several is enough.
Statement pack_cid_eq(const Cid& pack);
Statement base_pack_cid_eq(const Cid& pack);
Statement target_pack_cid_eq(const Cid& pack);

}  // namespace kelbrant::authz
