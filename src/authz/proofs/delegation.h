// Delegations: what one key holder allows another. A chain of them leads from the custodian to
// whoever makes a call.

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

struct Delegation {
  KelbrantDid issuer;
  KelbrantDid audience;
  std::optional<KelbrantDid> subject;  // the group or document; nothing for all of them
  Command command;
  Policy policy;
  std::optional<uint64_t> expires_s;  // since the UNIX epoch, as the next
  std::optional<uint64_t> not_before_s;
  std::string group_name = {};  // of the subject; empty: any group with this number
};

// The signed bytes. The issuer is the holder of the key; an expiry is at most `kMaxSeconds`. The
// number of a group is a hash, and another name with the same one can be found: only `group_name`
// tells them apart.
Bytes build_delegation(const Ed25519SigningKey& issuer, const KelbrantDid& audience,
                       const std::optional<KelbrantDid>& subject, const Command& command,
                       const Policy& policy, const Nonce& nonce,
                       std::optional<uint64_t> expires_s = std::nullopt,
                       std::string_view group_name = {});

// A delegation is known by the hash of its bytes, so it must not have a second form: anything but
// what `build_delegation` makes is malformed, except for further fields.
struct EncodedDelegation {
  static Result<EncodedDelegation, MalformedToken> decode(ByteView bytes);

  Delegation delegation;
  Envelope envelope;  // its signature is not checked yet
};

Cid delegation_cid(ByteView bytes);

// Whether some delegation could have this binary CID.
bool is_delegation_cid(ByteView cid);

}  // namespace kelbrant::authz
