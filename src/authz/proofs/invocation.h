// Invocations: the token that a caller signs for a call, in the metadata `ucan-invocation-bin`.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "authz/keys/did.h"
#include "authz/proofs/command.h"
#include "authz/proofs/envelope.h"
#include "base/bytes.h"
#include "base/hash/cid.h"

namespace kelbrant::authz {

inline constexpr std::string_view kInvocationKey = "ucan-invocation-bin";

// The beginning of the error text for a call whose proofs this node does not have. Their CIDs
// follow, with commas between them; the caller uploads these delegations and calls again.
inline constexpr std::string_view kMissingDelegations = "MissingDelegations: ";

struct Invocation {
  static constexpr size_t kMaxProofs = 32;

  // Does not check the signature: the result can be trusted only if a gate has admitted the call.
  static Result<Invocation> decode(ByteView bytes);
  static Result<Invocation> from_envelope(const Envelope& envelope);

  // Null if the argument is missing or not a text.
  const std::string* string_argument(std::string_view name) const;

  KelbrantDid issuer;   // who calls
  KelbrantDid subject;  // what the call is about
  Command command;
  Cbor arguments;           // a map
  std::vector<Cid> proofs;  // delegations, from the custodian's to the caller's
  std::optional<uint64_t> expires_s;
};

}  // namespace kelbrant::authz
