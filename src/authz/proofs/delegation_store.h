// The delegations that callers have put on this node, by their CIDs. They are local to the node:
// each that a caller talks to needs them.
//
// Anybody may put some, without a right of their own. So where there is a custodian, only those are
// taken to which a chain leads from there: a stranger, who has none, cannot fill the disk.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "authz/proofs/delegation.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "edge/status.h"
#include "storage/store.h"
#include "wire/pb/delegation.h"

namespace kelbrant::authz {

// Used by many threads at once.
class DelegationStore {
 public:
  static constexpr size_t kMaxEnvelopeBytes = 64 << 10;

  // The clock outlives the store.
  explicit DelegationStore(std::shared_ptr<const storage::Store> store,
                           std::optional<Ed25519PublicKey> custodian = std::nullopt,
                           const Clock& clock = Clock::system())
      : store_(std::move(store)), custodian_(custodian), clock_(clock) {}

  // All or none, in any order. Takes only delegations, each under the CID of its bytes: nobody can
  // replace another's, nor bring back a revoked one under a second name. They must be signed, must
  // not have expired, and must come from the custodian or from somebody who was given a right by
  // one of these or earlier ones.
  edge::Result<> put(std::span<const pb::DelegationEnvelope> delegations) const;

  // What is stored under the binary CID. A row that cannot be read counts as missing.
  std::optional<Bytes> find(ByteView cid) const;

  // What `put` demands of a delegation.
  static Result<EncodedDelegation, MalformedToken> check(ByteView cid, ByteView envelope);

 private:
  struct Link;
  edge::Result<> check_origins(rivize::Txn& txn, const std::vector<Link>& links) const;
  uint64_t holds_until(rivize::Txn& txn, ByteView holder_id) const;
  std::optional<Bytes> find(rivize::Txn& txn, ByteView id) const;

  const std::shared_ptr<const storage::Store> store_;
  const std::optional<Ed25519PublicKey> custodian_;
  const Clock& clock_;
};

}  // namespace kelbrant::authz
