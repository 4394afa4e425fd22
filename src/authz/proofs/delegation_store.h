// The delegations that callers have uploaded to this node, by their CIDs. They are not replicated:
// a caller uploads them to each node that it talks to.
//
// Uploading needs no right. So that nobody can fill the disk, a node with a custodian accepts only
// delegations to which a chain leads from the custodian, and all that follow from one of the
// custodian's grants may take only `kMaxAccountBytes`. Whoever has rights from several
// grants issues on the account of one: his own, or else the first. Once that is nearly full,
// another takes over all that he has issued, if it has the room and its chain is put along, as
// callers do. What nobody can use any more is removed: that which has expired or was revoked, and
// that to which no chain leads any more.

#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "authz/proofs/delegation.h"
#include "authz/proofs/revocation_set.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "base/threads/mutex.h"
#include "storage/store.h"
#include "wire/pb/delegation.h"

namespace kelbrant::authz {

// Used by many threads at once.
class DelegationStore {
 public:
  static constexpr size_t kMaxEnvelopeBytes = 64 << 10;
  static constexpr int64_t kMaxAccountBytes = 16 << 20;
  static constexpr size_t kMostAtOnce = 256;

  // The clock outlives the store. Without `revocations`, nothing is revoked.
  explicit DelegationStore(std::shared_ptr<const storage::Store> store,
                           std::optional<Ed25519PublicKey> custodian = std::nullopt,
                           std::shared_ptr<const RevocationSet> revocations = nullptr,
                           const Clock& clock = Clock::system())
      : store_(std::move(store)),
        custodian_(custodian),
        revocations_(std::move(revocations)),
        clock_(clock) {}

  // Stores all or none, in any order. Each must be stored under the CID of its own bytes, so that
  // nobody can replace another's delegation, or bring back a revoked one under a second CID. With a
  // custodian, each must also be signed, neither expired nor revoked, and issued by the custodian
  // or by somebody to whom one of these or earlier delegations gave a right. If all are stored
  // already, nothing is checked again.
  Result<> put(std::span<const pb::DelegationEnvelope> delegations) const;

  // What is stored under the binary CID. A row that cannot be read counts as missing.
  std::optional<Bytes> find(ByteView cid) const;

  // Removes what nobody can use any more, and counts what is left. To be called at the start, and
  // then now and then.
  Result<> tidy() const EXCLUDES(mutex_);

  // Checks the size, the CID and the form of a delegation, as `put` does, but not its signature.
  static Result<EncodedDelegation> check(ByteView cid, ByteView envelope);

 private:
  struct Link;
  struct Standing;
  enum class Verdict : uint8_t;
  // The holder of one of the custodian's grants, for whose delegations there is one limit.
  using Account = Bytes;
  struct Usage {
    std::unordered_map<Account, int64_t> accounts;
    std::unordered_map<Bytes, int64_t> issuers;  // their delegations alone, by the issuers' keys

    void add(const Usage& other);
  };

  Result<> try_put(std::span<const pb::DelegationEnvelope> delegations) const EXCLUDES(mutex_);
  Result<> tidy_some(std::span<const Bytes> keys, uint64_t now_s) const;
  rivize::Result<Verdict> judge(rivize::Txn& txn, ByteView key, ByteView row, uint64_t now_s,
                                Usage& usage) const;
  Result<> check_origins(rivize::Txn& txn, std::vector<Link>& links) const;
  std::optional<Standing> standing_from(const Standing& by, const Link& link) const;
  bool has_room_instead(const Standing& offered, const Standing& known,
                        const Ed25519PublicKey& holder) const EXCLUDES(mutex_);
  Standing standing_of(rivize::Txn& txn, const KelbrantDid& issuer) const;
  Standing standing_in(ByteView row) const;
  bool is_revoked(ByteView cid) const;
  std::optional<Bytes> find(rivize::Txn& txn, ByteView id) const;

  const std::shared_ptr<const storage::Store> store_;
  const std::optional<Ed25519PublicKey> custodian_;
  const std::shared_ptr<const RevocationSet> revocations_;
  const Clock& clock_;

  mutable Mutex mutex_;
  mutable Usage usage_ GUARDED_BY(mutex_);  // in bytes
  mutable Usage added_since_tidying_ GUARDED_BY(mutex_);
};

}  // namespace kelbrant::authz
