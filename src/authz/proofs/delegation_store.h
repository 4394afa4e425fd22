// The delegations that callers have put on this node, by their CIDs. They are local to the node:
// each that a caller talks to needs them.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "authz/proofs/delegation.h"
#include "base/bytes.h"
#include "edge/status.h"
#include "storage/store.h"
#include "wire/pb/delegation.h"

namespace kelbrant::authz {

// Used by many threads at once.
class DelegationStore {
 public:
  static constexpr size_t kMaxEnvelopeBytes = 64 << 10;

  explicit DelegationStore(std::shared_ptr<const storage::Store> store)
      : store_(std::move(store)) {}

  // All or none. Takes only delegations, each under the CID of its bytes: nobody can replace
  // another's, nor bring back a revoked one under a second name.
  edge::Result<> put(std::span<const pb::DelegationEnvelope> delegations) const;

  // What is stored under the binary CID. A row that cannot be read counts as missing.
  std::optional<Bytes> find(ByteView cid) const;

  // What `put` demands of a delegation.
  static Result<EncodedDelegation, MalformedToken> check(ByteView cid, ByteView envelope);

 private:
  const std::shared_ptr<const storage::Store> store_;
};

}  // namespace kelbrant::authz
