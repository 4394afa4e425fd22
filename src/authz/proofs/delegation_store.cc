#include "authz/proofs/delegation_store.h"

#include <fmt/format.h>

#include "storage/keys.h"

namespace kelbrant::authz {
namespace {

// Whichever shard's store it is.
constexpr uint32_t kShard = 0;

constexpr size_t kCidSize = 36;  // of a delegation

storage::Key key_of(ByteView cid) { return storage::keys::delegation_key(kShard, cid); }

}  // namespace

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
  // Equal keys have equal values, so writers cannot be in each other's way.
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kReadCommitted);
  for (size_t i = 0; i < delegations.size(); ++i) {
    const auto& [cid, envelope] = delegations[i];
    const auto checked = check(cid, envelope);
    if (!checked) {
      return fail(
          edge::invalid_argument(fmt::format("delegation {}: {}", i, checked.error().message())));
    }
    const auto put = txn.put((*store_)[storage::Cf::kDelegations], key_of(cid), envelope);
    if (!put) return fail(edge::internal(put.error().message()));
  }
  const auto committed = txn.commit();
  if (!committed) return fail(edge::internal(committed.error().message()));
  return {};
}

std::optional<Bytes> DelegationStore::find(ByteView cid) const {
  if (cid.size() != kCidSize) return std::nullopt;
  rivize::Txn txn = store_->begin(rivize::IsolationLevel::kReadCommitted);
  const auto found = txn.find((*store_)[storage::Cf::kDelegations], key_of(cid));
  if (!found || !*found) return std::nullopt;
  return Bytes(**found);
}

}  // namespace kelbrant::authz
