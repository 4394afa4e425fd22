// Whether a caller's delegations allow what the caller asks for. The signatures have been checked.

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

// The way from the custodian to the caller, one delegation after the other. The first that does not
// lead on ends it, so that nobody has more read than belongs to a chain.
class ChainWalk {
 public:
  // The invocation outlives this.
  explicit ChainWalk(const Invocation& invocation)
      : invocation_(invocation), expected_issuer_(invocation.subject) {}

  // The first must be by the custodian, each other one by whom the last was for; and all must allow
  // this subject, command and arguments.
  edge::Result<> follow(const Proof& proof);

  // Whether it has led to the caller.
  edge::Result<> arrive() const;

 private:
  const Invocation& invocation_;
  KelbrantDid expected_issuer_;
  bool has_begun_ = false;
};

// What is not valid yet may be early by a minute, since clocks differ. What has expired may not be
// late.
edge::Result<> check_times(const Delegation& delegation, uint64_t now_ms);
edge::Result<> check_expiry(std::optional<uint64_t> expires_s, uint64_t now_ms);

// The name of the subject's group, if somebody in the chain has signed it. Fails if two differ.
edge::Result<std::string> signed_group_name(const Proofs& proofs);

PinnedPacks pinned_packs(const Invocation& invocation, const Proofs& proofs);

// The conditions that pin a delegation to packs. One of several is enough.
Statement pack_cid_eq(const Cid& pack);
Statement base_pack_cid_eq(const Cid& pack);
Statement target_pack_cid_eq(const Cid& pack);

}  // namespace kelbrant::authz
