#include "authz/proofs/delegation_store.h"

#include <algorithm>
#include <limits>
#include <tuple>
#include <unordered_map>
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

std::unexpected<Error> refuse(size_t position, std::string_view reason) {
  return invalid(fmt::format("delegation {}: {}", position, reason));
}

}  // namespace

// A delegation with its CID and only the fields that chains need: whole ones would take too much
// memory.
struct DelegationStore::Link {
  Link(ByteView cid, ByteView envelope, const Delegation& delegation)
      : cid(cid),
        envelope(envelope),
        issuer(delegation.issuer),
        audience(delegation.audience),
        payer(delegation.earned_with ? delegation.earned_with->holder : delegation.audience),
        expires_s(delegation.expires_s) {}

  ByteView cid;
  ByteView envelope;
  KelbrantDid issuer;
  KelbrantDid audience;
  KelbrantDid payer;  // whose account it is on, if the custodian has issued it
  std::optional<uint64_t> expires_s;
  // Set by `check_origins`:
  Account account = {};
  uint64_t standing_size = 0;  // of what is stored for the holder
  Account left = {};           // on which the holder has issued so far, if no longer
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

  // Of what the issuer issues.
  Account account_of(const Link& link) const {
    return account.empty() && link.payer.key() ? Account(as_view(*link.payer.key())) : account;
  }

  // While a chain holds, one from another account replaces it only if that is the holder's own, or
  // his is nearly full: anybody may give a right to whom he likes, and fill his account.
  bool replaces(const Standing& known, const Ed25519PublicKey& holder, uint64_t now_s) const {
    if (known.until < now_s) return true;
    return account == known.account ? known.until < until : account == as_view(holder);
  }

  uint64_t until = 0;    // in epoch seconds; 0 if no chain leads to the issuer
  Account account = {};  // empty for the custodian
  Bytes chain = {};      // the CIDs of its links, one after the other
};

// Of a row, when the store is tidied.
enum class DelegationStore::Verdict : uint8_t {
  kUseless,
  kOfUse,
  kLeadsOn,  // to a holder for whom no chain so good was known; his row tells of it now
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
    links.emplace_back(cid, envelope, checked->delegation);
  }
  if (custodian_) TRY(check_origins(txn, links));
  Usage added;
  for (const Link& link : links) {
    if (find(txn, link.cid)) continue;
    added.accounts[link.account] += link.envelope.size() + link.standing_size;
    if (link.issuer.key())
      added.issuers[Bytes(as_view(*link.issuer.key()))] += link.envelope.size();
    TRY(txn.put((*store_)[storage::Cf::kDelegations], key_of(link.cid), link.envelope));
  }
  const MutexLock lock(mutex_);
  for (const Link& link : links) {
    if (link.left.empty()) continue;
    const int64_t issued = usage_.issuers[Bytes(as_view(*link.audience.key()))];
    added.accounts[link.account] += issued;
    added.accounts[link.left] -= issued;
  }
  for (const auto& [account, bytes] : added.accounts) {
    if (bytes <= 0 || usage_.accounts[account] + bytes <= kMaxAccountBytes) continue;
    return fail(Error(
        Error::kResourceExhausted,
        fmt::format("the delegations that follow from one grant may take {} MiB on a node: wait "
                    "until some have expired, or revoke some",
                    kMaxAccountBytes >> 20)));
  }
  TRY(txn.commit());
  usage_.add(added);
  added_since_tidying_.add(added);
  return {};
}

void DelegationStore::Usage::add(const Usage& other) {
  for (const auto& [account, bytes] : other.accounts) accounts[account] += bytes;
  for (const auto& [issuer, bytes] : other.issuers) issuers[issuer] += bytes;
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
    link.account = by.account_of(link);
    const auto standing = standing_from(by, link);
    if (!standing) continue;
    const Ed25519PublicKey& holder = *link.audience.key();
    const Standing known = standing_of(txn, link.audience);
    if (!standing->replaces(known, holder, now_s) && !has_room_instead(*standing, known, holder)) {
      continue;
    }
    if (known.account != standing->account) link.left = known.account;
    const Bytes id = holder_id(*custodian_, holder);
    const Bytes row = standing->encode();
    link.standing_size = row.size();
    TRY(txn.put((*store_)[storage::Cf::kDelegations], key_of(id), row));
    const auto [first, last] = waiting.equal_range(id);
    for (auto next = first; next != last; ++next) reached.push_back(next->second);
    waiting.erase(first, last);
  }
  if (waiting.empty()) return {};
  return refuse(waiting.begin()->second, "no chain leads to it from the cluster's custodian");
}

// What the link allows its audience to issue. Nothing if no call could name so long a chain. The
// custodian may issue everything as it is.
std::optional<DelegationStore::Standing> DelegationStore::standing_from(const Standing& by,
                                                                        const Link& link) const {
  const Ed25519PublicKey* const holder = link.audience.key();
  if (!holder || *holder == custodian_) return std::nullopt;
  if (by.chain.size() >= (Invocation::kMaxProofs - 1) * kCidSize) return std::nullopt;
  return Standing{std::min(by.until, link.expires_s.value_or(kNever)), by.account_of(link),
                  by.chain + Bytes(link.cid)};
}

// Whether the holder's account is nearly full, and the offered one would not be so with all that he
// has issued.
bool DelegationStore::has_room_instead(const Standing& offered, const Standing& known,
                                       const Ed25519PublicKey& holder) const {
  constexpr int64_t kNearlyFull = kMaxAccountBytes - (1 << 20);
  if (offered.account == known.account || known.account == as_view(holder)) return false;
  const MutexLock lock(mutex_);
  const int64_t issued = usage_.issuers[Bytes(as_view(holder))];
  return usage_.accounts[known.account] >= kNearlyFull &&
         usage_.accounts[offered.account] + issued < kNearlyFull;
}

// A delegation goes with its issuer's right. Otherwise whoever is given a right again and again
// could pile them up.
Result<> DelegationStore::tidy() const {
  const uint64_t now_s = std::max<int64_t>(clock_.now_ms() / 1000, 0);
  rivize::Txn draft = [&] {
    const MutexLock lock(mutex_);
    added_since_tidying_ = {};
    return store_->begin(rivize::IsolationLevel::kSnapshot);
  }();
  Usage usage;
  std::vector<Bytes> leading_on;
  std::vector<Bytes> useless;
  const auto note = [&](ByteView key, ByteView row) -> rivize::Result<> {
    const Verdict verdict = TRY(judge(draft, key, row, now_s, usage));
    if (verdict == Verdict::kLeadsOn) leading_on.emplace_back(key);
    if (verdict == Verdict::kUseless) useless.emplace_back(key);
    return {};
  };
  // A holder's row tells of one chain. Once that is over, another may still lead to him, and on to
  // others: nothing goes before all have been found.
  size_t found_before = 0;
  do {
    found_before = leading_on.size();
    usage = {};
    useless.clear();
    TRY(storage::scan_prefix(draft, (*store_)[storage::Cf::kDelegations],
                             storage::keys::shard_prefix(kShard), note));
  } while (leading_on.size() > found_before);

  // Callers go on writing, and one of them would conflict with so long a transaction each time. So
  // it was a draft, and what it would change is judged again, a few rows at a time.
  for (const std::vector<Bytes>* const keys : {&leading_on, &useless}) {
    constexpr size_t kAtOnce = 64;
    for (std::span<const Bytes> left(*keys); !left.empty();) {
      const auto some = left.first(std::min(kAtOnce, left.size()));
      TRY(retry_conflicts([&] { return tidy_some(some, now_s); }));
      left = left.subspan(some.size());
    }
  }
  const MutexLock lock(mutex_);
  usage.add(added_since_tidying_);
  usage_ = std::move(usage);
  return {};
}

Result<> DelegationStore::tidy_some(std::span<const Bytes> keys, uint64_t now_s) const {
  rivize::ColumnFamily& rows = (*store_)[storage::Cf::kDelegations];
  // Fails also if an issuer has been given a right meanwhile.
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kSerializable);
  Usage counted_already;
  for (const Bytes& key : keys) {
    const auto found = TRY(txn.find(rows, key));
    if (!found) continue;
    const Bytes row(*found);
    const Verdict verdict = TRY(judge(txn, key, row, now_s, counted_already));
    if (verdict == Verdict::kUseless) TRY(txn.remove(rows, key));
  }
  TRY(txn.commit());
  return {};
}

// Counts what is of use.
rivize::Result<DelegationStore::Verdict> DelegationStore::judge(rivize::Txn& txn, ByteView key,
                                                                ByteView row, uint64_t now_s,
                                                                Usage& usage) const {
  const ByteView id = key.substr(storage::keys::kShardSize);
  if (id.size() != kCidSize) {
    const Standing standing = standing_in(row);
    if (standing.until < now_s) return Verdict::kUseless;
    usage.accounts[standing.account] += row.size();
    return Verdict::kOfUse;
  }
  const auto stored = EncodedDelegation::decode(row);
  if (!stored || is_revoked(id)) return Verdict::kUseless;
  const Link link(id, row, stored->delegation);
  const Standing by = standing_of(txn, link.issuer);
  if (std::min(by.until, link.expires_s.value_or(kNever)) < now_s) return Verdict::kUseless;
  usage.accounts[custodian_ ? by.account_of(link) : Account()] += row.size();
  if (link.issuer.key()) usage.issuers[Bytes(as_view(*link.issuer.key()))] += row.size();
  if (!custodian_) return Verdict::kOfUse;
  // A node that had no custodian has not checked the signature.
  const auto standing = standing_from(by, link);
  if (!standing) return Verdict::kOfUse;
  const Ed25519PublicKey& holder = *link.audience.key();
  if (!standing->replaces(standing_of(txn, link.audience), holder, now_s) ||
      !verify_envelope(row, *custodian_)) {
    return Verdict::kOfUse;
  }
  TRY(txn.put((*store_)[storage::Cf::kDelegations], key_of(holder_id(*custodian_, holder)),
              standing->encode()));
  return Verdict::kLeadsOn;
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
