#include "authz/proofs/delegation_store.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

#include <fmt/format.h>

#include "storage/keys.h"

namespace kelbrant::authz {
namespace {

// Delegations belong to the node. Their keys name a shard only because all keys do.
constexpr uint32_t kShard = 0;

constexpr size_t kCidSize = 36;  // of a delegation

constexpr uint64_t kNever = std::numeric_limits<uint64_t>::max();

storage::Key key_of(ByteView id) { return storage::keys::delegation_key(kShard, id); }

// The key of a row that says until when, in epoch seconds, some chain leads from the custodian to
// this holder of a right. It is longer than a CID, so it never collides with that of a delegation.
Bytes holder_id(const Ed25519PublicKey& custodian, const Ed25519PublicKey& holder) {
  return Bytes(as_view(custodian)) += as_view(holder);
}

edge::Status refusal(size_t position, std::string_view reason) {
  return edge::invalid_argument(fmt::format("delegation {}: {}", position, reason));
}

}  // namespace

// Only the fields that `check_origins` needs: whole delegations would take too much memory.
struct DelegationStore::Link {
  ByteView envelope;
  KelbrantDid issuer;
  KelbrantDid audience;
  std::optional<uint64_t> expires_s;
};

Result<EncodedDelegation, MalformedToken> DelegationStore::check(ByteView cid, ByteView envelope) {
  if (envelope.size() > kMaxEnvelopeBytes) {
    return fail(MalformedToken(
        fmt::format("it has {} bytes, more than {}", envelope.size(), kMaxEnvelopeBytes)));
  }
  if (delegation_cid(envelope).to_bytes() != cid) {
    return fail(MalformedToken("the CID is not that of the envelope"));
  }
  return EncodedDelegation::decode(envelope);
}

edge::Result<> DelegationStore::put(std::span<const pb::DelegationEnvelope> delegations) const {
  while (true) {
    const rivize::Result<> committed = TRY(try_put(delegations));
    if (committed) return {};
    // Another caller has written the same delegation, or until when one of its holders has a right.
    if (committed.error().kind() == rivize::Error::Kind::kConflict) continue;
    return fail(edge::internal(committed.error().message()));
  }
}

edge::Result<rivize::Result<>> DelegationStore::try_put(
    std::span<const pb::DelegationEnvelope> delegations) const {
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kSnapshot);
  std::vector<Link> links;
  for (size_t i = 0; i < delegations.size(); ++i) {
    const auto& [cid, envelope] = delegations[i];
    const auto checked = check(cid, envelope);
    if (!checked) return fail(refusal(i, checked.error().message()));
    const Delegation& delegation = checked->delegation;
    links.push_back({envelope, delegation.issuer, delegation.audience, delegation.expires_s});
    const auto put = txn.put((*store_)[storage::Cf::kDelegations], key_of(cid), envelope);
    if (!put) return fail(edge::internal(put.error().message()));
  }
  if (custodian_) TRY(check_origins(txn, links));
  return txn.commit();
}

// Follows the chains from the custodian on, so that strangers cannot make the node check
// signatures: that of a delegation is checked only once a chain leads to its issuer.
edge::Result<> DelegationStore::check_origins(rivize::Txn& txn,
                                              const std::vector<Link>& links) const {
  const uint64_t now_s = std::max<int64_t>(clock_.now_ms() / 1000, 0);
  struct Reached {
    size_t position;
    uint64_t until;  // when the chain before it ends
  };
  std::vector<Reached> reached;
  std::unordered_multimap<Bytes, size_t> waiting;  // by issuers to whom no chain leads yet
  for (size_t i = 0; i < links.size(); ++i) {
    const Ed25519PublicKey* const issuer = links[i].issuer.key();
    if (!issuer || *issuer == *custodian_) {
      reached.push_back({i, kNever});
      continue;
    }
    const Bytes id = holder_id(*custodian_, *issuer);
    const uint64_t until = holds_until(txn, id);
    if (until >= now_s) {
      reached.push_back({i, until});
    } else {
      waiting.emplace(id, i);
    }
  }
  while (!reached.empty()) {
    const auto [position, chain_until] = reached.back();
    reached.pop_back();
    const Link& link = links[position];
    const uint64_t until = std::min(chain_until, link.expires_s.value_or(kNever));
    if (until < now_s) return fail(refusal(position, "it has expired"));
    const auto verified = verify_envelope(link.envelope, *custodian_);
    if (!verified) return fail(refusal(position, verified.error().message()));
    const Ed25519PublicKey* const holder = link.audience.key();
    if (!holder) continue;
    const Bytes id = holder_id(*custodian_, *holder);
    if (holds_until(txn, id) < until) {
      Bytes value;
      append_be(value, until);
      const auto put = txn.put((*store_)[storage::Cf::kDelegations], key_of(id), value);
      if (!put) return fail(edge::internal(put.error().message()));
    }
    const auto [first, last] = waiting.equal_range(id);
    for (auto next = first; next != last; ++next) reached.push_back({next->second, until});
    waiting.erase(first, last);
  }
  if (waiting.empty()) return {};
  return fail(
      refusal(waiting.begin()->second, "no chain leads to it from the cluster's custodian"));
}

std::optional<Bytes> DelegationStore::find(ByteView cid) const {
  if (cid.size() != kCidSize) return std::nullopt;
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kReadCommitted);
  return find(txn, cid);
}

// 0 if no chain leads to the holder.
uint64_t DelegationStore::holds_until(rivize::Txn& txn, ByteView holder_id) const {
  const std::optional<Bytes> until = find(txn, holder_id);
  return until && until->size() == sizeof(uint64_t) ? load_be<uint64_t>(until->data()) : 0;
}

std::optional<Bytes> DelegationStore::find(rivize::Txn& txn, ByteView id) const {
  const auto found = txn.find((*store_)[storage::Cf::kDelegations], key_of(id));
  if (!found || !*found) return std::nullopt;
  return Bytes(**found);
}

}  // namespace kelbrant::authz
