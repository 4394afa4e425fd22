// Checks whether a chain of delegations allows an invocation. The gate checks their signatures.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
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

// Follows the chain of delegations from the custodian to the caller, one at a time. It fails at the
// first wrong one, so that the gate need not decode those behind it.
class ChainWalk {
 public:
  // The invocation outlives this.
  explicit ChainWalk(const Invocation& invocation)
      : invocation_(invocation), expected_issuer_(invocation.subject) {}

  // The custodian must have signed the first delegation, and the audience of each must be the
  // issuer of the next. All must allow the invocation's subject, command and arguments.
  edge::Result<> follow(const Proof& proof);

  // Ends the chain: fails unless the audience of the last delegation is the caller.
  edge::Result<> arrive() const;

 private:
  const Invocation& invocation_;
  KelbrantDid expected_issuer_;
  bool has_begun_ = false;
};

// A delegation counts from a little before its `not_before_s` on, since clocks differ
// (`authz.ucan.clock_skew_ms`). Expiry has no such tolerance.
edge::Result<> check_times(const Delegation& delegation, uint64_t now_ms);
edge::Result<> check_expiry(std::optional<uint64_t> expires_s, uint64_t now_ms);

// The subject's group name, or empty if no delegation states it. Fails if two state different ones.
edge::Result<std::string> signed_group_name(const Proofs& proofs);

PinnedPacks pinned_packs(const Invocation& invocation, const Proofs& proofs);

// The policy statements that pin a delegation to a pack. `Statement::any_of` allows several packs.
Statement pack_cid_eq(const Cid& pack);
Statement base_pack_cid_eq(const Cid& pack);
Statement target_pack_cid_eq(const Cid& pack);

}  // namespace kelbrant::authz
