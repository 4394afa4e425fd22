// The gate of a node whose cluster has a custodian: a call needs an invocation, signed by its
// caller, with a chain of delegations that begins at the custodian's key. docs/authorization.md
// lists what is refused and how.
//
// A call that passes carries a `VisibilityFilter`, a `VerifiedInvocation` and an `edge::Lease`.

#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "authz/keys/ed25519.h"
#include "authz/proofs/delegation_store.h"
#include "authz/proofs/invocation.h"
#include "authz/proofs/revocation_set.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "base/threads/slots.h"
#include "edge/gate.h"

namespace kelbrant::authz {

// Reads the node's replica of the meta group.
class MetaRevocations final : public RevocationSet {
 public:
  // `has_caught_up` tells whether this node's replica of the meta group has had the newest state
  // since the node was started. Until then it may lack old revocations, and `is_revoked` fails
  // rather than trust it. A node that is cut off later goes by what it has, or its operator could
  // not even look at it.
  explicit MetaRevocations(
      std::shared_ptr<const storage::Store> meta_store,
      std::function<bool()> has_caught_up = [] { return true; })
      : store_(std::move(meta_store)), has_caught_up_(std::move(has_caught_up)) {}

  edge::Result<bool> is_revoked(ByteView cid) const override;

 private:
  const std::shared_ptr<const storage::Store> store_;
  const std::function<bool()> has_caught_up_;
};

class UcanGate final : public edge::Gate {
 public:
  // The clock outlives the gate.
  UcanGate(std::shared_ptr<const DelegationStore> delegations, const Ed25519PublicKey& custodian,
           std::shared_ptr<const RevocationSet> revocations, const Clock& clock = Clock::system());
  ~UcanGate() override;

  bool guards(std::string_view path) const override;
  edge::Result<> admit(edge::Call& call) const override;

 private:
  class ProofCache;
  struct VerifiedProof;
  using ProofPointer = std::shared_ptr<const VerifiedProof>;

  edge::Result<Invocation> read_invocation(const edge::Call& call) const;
  edge::Result<> check_stored(const std::vector<Cid>& cids) const;
  edge::Result<std::vector<ProofPointer>> follow_chain(const edge::Call& call,
                                                       const Invocation& invocation) const;
  static edge::Result<> check_holds(const VerifiedProof& proof, const RevocationSet& revocations,
                                    uint64_t now_ms);

  const std::shared_ptr<const DelegationStore> delegations_;
  const Ed25519PublicKey custodian_;
  const std::shared_ptr<const RevocationSet> revocations_;
  const Clock& clock_;
  const std::unique_ptr<ProofCache> cache_;
  // For the calls that decode and verify uncached proofs, one for each core. That is pure computing
  // and may take a lot of memory, so more at once would only cost memory.
  mutable Slots computing_;
};

}  // namespace kelbrant::authz
