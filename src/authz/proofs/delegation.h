// Delegations: signed grants from one key holder to another. A chain of them leads from the
// custodian to the caller.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "authz/keys/did.h"
#include "authz/keys/ed25519.h"
#include "authz/proofs/command.h"
#include "authz/proofs/envelope.h"
#include "authz/proofs/policy.h"
#include "base/bytes.h"
#include "base/hash/cid.h"

namespace kelbrant::authz {

using Nonce = std::array<uint8_t, 16>;

// The custodian's grant to somebody. What he passes on of it, or earns with it, is on his account.
struct Origin {
  KelbrantDid subject;
  KelbrantDid holder;

  bool operator==(const Origin&) const = default;
};

struct Delegation {
  KelbrantDid issuer;
  KelbrantDid audience;
  std::optional<KelbrantDid> subject;  // the group or document; nothing for all of them
  Command command;
  Policy policy;
  std::optional<uint64_t> expires_s;  // since the UNIX epoch, as the next
  std::optional<uint64_t> not_before_s;
  std::string group_name = {};  // of the subject; empty: any group with this number
  // With which grant the custodian has let somebody earn this one. Means nothing if others say so.
  std::optional<Origin> earned_with = {};
};

// Returns the signed token. `expires_s` is at most `kMaxSeconds`. A subject has only the hash of a
// group's name, and somebody could find another name with the same hash: `group_name` limits the
// delegation to the right one.
Bytes build_delegation(const Ed25519SigningKey& issuer, const KelbrantDid& audience,
                       const std::optional<KelbrantDid>& subject, const Command& command,
                       const Policy& policy, const Nonce& nonce,
                       std::optional<uint64_t> expires_s = std::nullopt,
                       std::string_view group_name = {},
                       const std::optional<Origin>& earned_with = std::nullopt);

// Delegations are revoked by the hash of their bytes, so a second encoding would escape revocation.
// `decode` accepts only the form that `build_delegation` makes, though with further fields.
struct EncodedDelegation {
  static Result<EncodedDelegation> decode(ByteView bytes);

  Delegation delegation;
  Envelope envelope;  // its signature is not checked yet
};

Cid delegation_cid(ByteView bytes);

// Whether some delegation could have this binary CID.
bool is_delegation_cid(ByteView cid);

}  // namespace kelbrant::authz
