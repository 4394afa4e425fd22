// The delegations that callers have uploaded to this node, by their CIDs. They are not replicated:
// a caller uploads them to each node that it talks to.
//
// Uploading needs no right. So that strangers cannot fill the disk, a node with a custodian accepts
// only delegations to which a chain leads from the custodian.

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

  // Stores all or none, in any order. Each must be stored under the CID of its own bytes, so that
  // nobody can replace another's delegation, or bring back a revoked one under a second CID. With a
  // custodian, each must also be signed, not expired, and issued by the custodian or by somebody to
  // whom one of these or earlier delegations gave a right, even if that was revoked since.
  edge::Result<> put(std::span<const pb::DelegationEnvelope> delegations) const;

  // What is stored under the binary CID. A row that cannot be read counts as missing.
  std::optional<Bytes> find(ByteView cid) const;

  // Checks the size, the CID and the form of a delegation, as `put` does, but not its signature.
  static Result<EncodedDelegation, MalformedToken> check(ByteView cid, ByteView envelope);

 private:
  struct Link;
  // The inner result is that of the commit.
  edge::Result<rivize::Result<>> try_put(std::span<const pb::DelegationEnvelope> delegations) const;
  edge::Result<> check_origins(rivize::Txn& txn, const std::vector<Link>& links) const;
  uint64_t holds_until(rivize::Txn& txn, ByteView holder_id) const;
  std::optional<Bytes> find(rivize::Txn& txn, ByteView id) const;

  const std::shared_ptr<const storage::Store> store_;
  const std::optional<Ed25519PublicKey> custodian_;
  const Clock& clock_;
};

}  // namespace kelbrant::authz
