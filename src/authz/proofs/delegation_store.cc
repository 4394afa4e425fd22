#include "authz/proofs/delegation_store.h"

#include <algorithm>
#include <limits>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include <fmt/format.h>

#include "authz/invalid.h"
#include "authz/proofs/invocation.h"
#include "authz/proofs/proof_chain.h"
#include "base/retry.h"
#include "storage/keys.h"
#include "storage/scan.h"

namespace kelbrant::authz {
namespace {

// Delegations belong to the node. Their keys name a shard only because all keys do.
constexpr uint32_t kShard = 0;

constexpr size_t kCidSize = 36;  // of a delegation

constexpr uint64_t kNever = std::numeric_limits<uint64_t>::max();

storage::Key key_of(ByteView id) { return storage::keys::delegation_key(kShard, id); }

// The key of a row that tells of a chain from the custodian to this holder of a right (`Standing`).
// It is longer than a CID, so it never collides with that of a delegation.
Bytes holder_id(const Ed25519PublicKey& custodian, const Ed25519PublicKey& holder) {
  return Bytes(as_view(custodian)) += as_view(holder);
}

// Whose account a grant is on, if the custodian has issued it.
const KelbrantDid& payer_of(const Delegation& grant) {
  return grant.earned_with ? grant.earned_with->holder : grant.audience;
}

std::unexpected<Error> refuse(size_t position, std::string_view reason) {
  return invalid(fmt::format("delegation {}: {}", position, reason));
}

}  // namespace

// Only the fields that `check_origins` needs: whole delegations would take too much memory.
struct DelegationStore::Link {
  ByteView cid;
  ByteView envelope;
  KelbrantDid issuer;
  KelbrantDid audience;
  KelbrantDid payer;
  std::optional<uint64_t> expires_s;
  // Set by `check_origins`:
  Account account = {};
  uint64_t standing_size = 0;  // of what is stored for the holder
};

// What allows somebody to issue delegations: a chain from the custodian, of which no link is
// revoked.
struct DelegationStore::Standing {
  static constexpr size_t kFixedSize = sizeof(uint64_t) + std::tuple_size_v<Ed25519PublicKey>;

  // As a row: the time, the account, and the CIDs.
  Bytes encode() const {
    Bytes row;
    append_be(row, until);
    return (row += account) += chain;
  }
  static Standing decode(ByteView row) {
    if (row.size() <= kFixedSize || (row.size() - kFixedSize) % kCidSize != 0) return {};
    return {.until = load_be<uint64_t>(row.data()),
            .account = Account(row.substr(sizeof(uint64_t), kFixedSize - sizeof(uint64_t))),
            .chain = Bytes(row.substr(kFixedSize))};
  }

  // Of what the issuer issues. `payer` is that of his grant (`payer_of`).
  Account account_of(const KelbrantDid& payer) const {
    return account.empty() && payer.key() ? Account(as_view(*payer.key())) : account;
  }

  // Anybody may give a right to whom he likes, and his account may be full. So while a chain holds,
  // only the custodian's own grant replaces it by one from another account.
  bool replaces(const Standing& known, uint64_t now_s) const {
    if (known.until < now_s) return true;
    return account == known.account ? known.until < until : chain.size() == kCidSize;
  }

  // That of whoever gets a right from the one with this standing. Nothing if no call could name so
  // long a chain.
  std::optional<Standing> passed_on(ByteView cid, const KelbrantDid& audience,
                                    const KelbrantDid& payer,
                                    std::optional<uint64_t> expires_s) const {
    if (!audience.key() || chain.size() >= (Invocation::kMaxProofs - 1) * kCidSize) {
      return std::nullopt;
    }
    return Standing{std::min(until, expires_s.value_or(kNever)), account_of(payer),
                    chain + Bytes(cid)};
  }

  uint64_t until = 0;    // in epoch seconds; 0 if no chain leads to the issuer
  Account account = {};  // empty for the custodian
  Bytes chain = {};      // the CIDs of its links, one after the other
};

Result<EncodedDelegation> DelegationStore::check(ByteView cid, ByteView envelope) {
  if (envelope.size() > kMaxEnvelopeBytes) {
    return invalid(
        fmt::format("it has {} bytes, more than {}", envelope.size(), kMaxEnvelopeBytes));
  }
  if (delegation_cid(envelope).to_bytes() != cid) {
    return invalid("the CID is not that of the envelope");
  }
  return EncodedDelegation::decode(envelope);
}

// Callers may write the same delegation, or until when one of its holders has a right.
Result<> DelegationStore::put(std::span<const pb::DelegationEnvelope> delegations) const {
  if (delegations.size() > kMostAtOnce) {
    return invalid(fmt::format("at most {} delegations can be put at a time", kMostAtOnce));
  }
  return retry_conflicts([&] { return try_put(delegations); });
}

Result<> DelegationStore::try_put(std::span<const pb::DelegationEnvelope> delegations) const {
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kSnapshot);
  // So those who put the same do not keep each other from it.
  const auto is_stored = [&](const pb::DelegationEnvelope& delegation) {
    return find(txn, delegation.cid) == delegation.envelope;
  };
  if (std::ranges::all_of(delegations, is_stored)) return {};
  std::vector<Link> links;
  for (size_t i = 0; i < delegations.size(); ++i) {
    const auto& [cid, envelope] = delegations[i];
    const auto checked = check(cid, envelope);
    if (!checked) return refuse(i, checked.error().message());
    const Delegation& delegation = checked->delegation;
    links.push_back({cid, envelope, delegation.issuer, delegation.audience, payer_of(delegation),
                     delegation.expires_s});
  }
  if (custodian_) TRY(check_origins(txn, links));
  Usage added;
  for (size_t i = 0; i < delegations.size(); ++i) {
    const auto& [cid, envelope] = delegations[i];
    if (find(txn, cid)) continue;
    added[links[i].account] += envelope.size() + links[i].standing_size;
    TRY(txn.put((*store_)[storage::Cf::kDelegations], key_of(cid), envelope));
  }
  const MutexLock lock(mutex_);
  for (const auto& [account, bytes] : added) {
    if (usage_[account] + bytes <= kMaxAccountBytes) continue;
    return fail(Error(
        Error::kResourceExhausted,
        fmt::format("the delegations that follow from one grant may take {} MiB on a node: wait "
                    "until some have expired, or revoke some",
                    kMaxAccountBytes >> 20)));
  }
  TRY(txn.commit());
  for (const auto& [account, bytes] : added) {
    usage_[account] += bytes;
    added_since_tidying_[account] += bytes;
  }
  return {};
}

// Follows the chains from the custodian on, so that strangers cannot make the node check
// signatures: that of a delegation is checked only once a chain leads to its issuer.
Result<> DelegationStore::check_origins(rivize::Txn& txn, std::vector<Link>& links) const {
  const uint64_t now_ms = std::max<int64_t>(clock_.now_ms(), 0);
  const uint64_t now_s = now_ms / 1000;
  std::vector<size_t> reached;  // those sent first, as a chain mostly begins with them, come last
  std::unordered_multimap<Bytes, size_t> waiting;  // by issuers to whom no chain leads yet
  for (size_t i = links.size(); i-- > 0;) {
    if (standing_of(txn, links[i].issuer).until >= now_s) {
      reached.push_back(i);
    } else {
      waiting.emplace(holder_id(*custodian_, *links[i].issuer.key()), i);
    }
  }
  while (!reached.empty()) {
    const size_t position = reached.back();
    reached.pop_back();
    Link& link = links[position];
    const Standing by = standing_of(txn, link.issuer);
    // In the gate's words: whoever holds on to it is told to put it again once it has been removed.
    if (const auto holds = check_expiry(link.expires_s, now_ms); !holds) {
      return fail(Error(Error::kFailedPrecondition, holds.error().text));
    }
    if (is_revoked(link.cid)) return refuse(position, "it is revoked");
    const auto verified = verify_envelope(link.envelope, *custodian_);
    if (!verified) return refuse(position, verified.error().message());
    link.account = by.account_of(link.payer);
    const auto standing = by.passed_on(link.cid, link.audience, link.payer, link.expires_s);
    if (!standing) continue;
    const Bytes id = holder_id(*custodian_, *link.audience.key());
    if (standing->replaces(standing_of(txn, link.audience), now_s)) {
      const Bytes row = standing->encode();
      link.standing_size = row.size();
      TRY(txn.put((*store_)[storage::Cf::kDelegations], key_of(id), row));
    }
    const auto [first, last] = waiting.equal_range(id);
    for (auto next = first; next != last; ++next) reached.push_back(next->second);
    waiting.erase(first, last);
  }
  if (waiting.empty()) return {};
  return refuse(waiting.begin()->second, "no chain leads to it from the cluster's custodian");
}

// A holder's row tells of one chain. Once that is over, another may still lead to him: of two
// grants one was revoked, and what he has passed on follows from the other, too.
Result<> DelegationStore::find_other_chains(rivize::Txn& txn, uint64_t now_s) const {
  if (!custodian_) return {};
  rivize::ColumnFamily& rows = (*store_)[storage::Cf::kDelegations];
  std::unordered_set<Bytes> lost;
  TRY(storage::scan_prefix(txn, rows, key_of(as_view(*custodian_)),
                           [&](ByteView key, ByteView row) -> rivize::Result<> {
                             if (standing_in(row).until < now_s) {
                               lost.emplace(key.substr(storage::keys::kShardSize));
                             }
                             return {};
                           }));
  if (lost.empty()) return {};

  struct Grant {
    Bytes cid;
    KelbrantDid issuer;
    KelbrantDid audience;
    KelbrantDid payer;
    std::optional<uint64_t> expires_s;
  };
  std::vector<Grant> grants;  // to those holders
  TRY(storage::scan_prefix(txn, rows, storage::keys::shard_prefix(kShard),
                           [&](ByteView key, ByteView row) -> rivize::Result<> {
                             const ByteView cid = key.substr(storage::keys::kShardSize);
                             if (cid.size() != kCidSize || is_revoked(cid)) return {};
                             const auto stored = EncodedDelegation::decode(row);
                             if (!stored) return {};
                             const Delegation& delegation = stored->delegation;
                             const Ed25519PublicKey* const holder = delegation.audience.key();
                             // A node that had no custodian has not checked the signature.
                             if (holder && lost.contains(holder_id(*custodian_, *holder)) &&
                                 verify_envelope(row, *custodian_)) {
                               grants.push_back({Bytes(cid), delegation.issuer, delegation.audience,
                                                 payer_of(delegation), delegation.expires_s});
                             }
                             return {};
                           }));
  // The custodian's own come first: the accounts of others may be full.
  std::ranges::partition(
      grants, [&](const Grant& grant) { return grant.issuer == KelbrantDid::of_key(*custodian_); });
  // Each round leads at least one link further.
  for (bool goes_on = true; std::exchange(goes_on, false);) {
    for (const Grant& grant : grants) {
      if (standing_of(txn, grant.audience).until >= now_s) continue;
      const auto standing = standing_of(txn, grant.issuer)
                                .passed_on(grant.cid, grant.audience, grant.payer, grant.expires_s);
      if (!standing || standing->until < now_s) continue;
      TRY(txn.put(rows, key_of(holder_id(*custodian_, *grant.audience.key())), standing->encode()));
      goes_on = true;
    }
  }
  return {};
}

// A delegation goes with its issuer's right. Otherwise whoever is given a right again and again
// could pile them up.
Result<> DelegationStore::tidy() const {
  return retry_conflicts([&] { return try_tidy(); });
}

Result<> DelegationStore::try_tidy() const {
  const uint64_t now_s = std::max<int64_t>(clock_.now_ms() / 1000, 0);
  rivize::ColumnFamily& rows = (*store_)[storage::Cf::kDelegations];
  rivize::Txn txn = [&] {
    const MutexLock lock(mutex_);
    added_since_tidying_.clear();
    return store_->begin(rivize::IsolationLevel::kSnapshot);
  }();
  TRY(find_other_chains(txn, now_s));
  Usage usage;
  TRY(storage::scan_prefix(
      txn, rows, storage::keys::shard_prefix(kShard),
      [&](ByteView key, ByteView row) -> rivize::Result<> {
        if (key.size() != storage::keys::kShardSize + kCidSize) {
          const Standing standing = standing_in(row);
          if (standing.until < now_s) return txn.remove(rows, key);
          usage[standing.account] += row.size();
          return {};
        }
        const uint64_t size = row.size();
        const auto stored = EncodedDelegation::decode(row);
        if (!stored) return txn.remove(rows, key);
        const Delegation& delegation = stored->delegation;
        const Standing by = standing_of(txn, delegation.issuer);
        if (std::min(by.until, delegation.expires_s.value_or(kNever)) < now_s ||
            is_revoked(key.substr(storage::keys::kShardSize))) {
          return txn.remove(rows, key);
        }
        usage[custodian_ ? by.account_of(payer_of(delegation)) : Account()] += size;
        return {};
      }));
  TRY(txn.commit());
  const MutexLock lock(mutex_);
  for (const auto& [account, bytes] : added_since_tidying_) usage[account] += bytes;
  usage_ = std::move(usage);
  return {};
}

std::optional<Bytes> DelegationStore::find(ByteView cid) const {
  if (cid.size() != kCidSize) return std::nullopt;
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kReadCommitted);
  return find(txn, cid);
}

DelegationStore::Standing DelegationStore::standing_of(rivize::Txn& txn,
                                                       const KelbrantDid& issuer) const {
  const Ed25519PublicKey* const key = issuer.key();
  if (!custodian_ || !key || *key == *custodian_) return {.until = kNever};
  const std::optional<Bytes> row = find(txn, holder_id(*custodian_, *key));
  return row ? standing_in(*row) : Standing();
}

// What a holder's row tells, unless a link of its chain was revoked since.
DelegationStore::Standing DelegationStore::standing_in(ByteView row) const {
  Standing standing = Standing::decode(row);
  for (ByteView rest = standing.chain; !rest.empty(); rest.remove_prefix(kCidSize)) {
    if (is_revoked(rest.substr(0, kCidSize))) return {};
  }
  return standing;
}

// A list that cannot be read now is read again by the next `tidy`, and at each call by the gate.
bool DelegationStore::is_revoked(ByteView cid) const {
  return revocations_ && revocations_->is_revoked(cid).value_or(false);
}

std::optional<Bytes> DelegationStore::find(rivize::Txn& txn, ByteView id) const {
  const auto found = txn.find((*store_)[storage::Cf::kDelegations], key_of(id));
  if (!found || !*found) return std::nullopt;
  return Bytes(**found);
}

}  // namespace kelbrant::authz
