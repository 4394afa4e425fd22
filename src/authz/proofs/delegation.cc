#include "authz/proofs/delegation.h"

#include <utility>

#include <openssl/sha.h>

#include "authz/invalid.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kTag = "ucan/dlg@1.0.0-rc.1";
// In `meta`:
constexpr std::string_view kGroupName = "group";
constexpr std::string_view kEarnedWith = "earned_with";

std::optional<Origin> read_origin(const Cbor& value) {
  const auto* const map = value.get_if<Cbor::Map>();
  if (!map) return std::nullopt;
  const auto subject = FieldReader(*map).did("sub");
  const auto holder = FieldReader(*map).did("aud");
  if (!subject || !holder || !holder->key()) return std::nullopt;
  return Origin{*subject, *holder};
}

}  // namespace

Bytes build_delegation(const Ed25519SigningKey& issuer, const KelbrantDid& audience,
                       const std::optional<KelbrantDid>& subject, const Command& command,
                       const Policy& policy, const Nonce& nonce, std::optional<uint64_t> expires_s,
                       std::string_view group_name, const std::optional<Origin>& earned_with) {
  INVARIANT(!expires_s || *expires_s <= kMaxSeconds, "valid unix timestamp");
  std::vector<Cbor::Entry> meta;
  if (!group_name.empty()) meta.emplace_back(kGroupName, std::string(group_name));
  if (earned_with) {
    meta.emplace_back(kEarnedWith, Cbor::Map({{"aud", earned_with->holder.to_text()},
                                              {"sub", earned_with->subject.to_text()}}));
  }
  return Envelope::seal(issuer, kTag,
                        Cbor::Map({{"iss", KelbrantDid::of_key(issuer.public_key()).to_text()},
                                   {"aud", audience.to_text()},
                                   {"sub", subject ? Cbor(subject->to_text()) : Cbor()},
                                   {"cmd", command.text()},
                                   {"pol", policy_to_cbor(policy)},
                                   {"exp", expires_s ? Cbor(Cbor::Integer{*expires_s}) : Cbor()},
                                   {"nbf", Cbor()},
                                   {"meta", Cbor::Map(std::move(meta))},
                                   {"nonce", Cbor::ByteString{Bytes(as_view(nonce))}}}));
}

Result<EncodedDelegation> EncodedDelegation::decode(ByteView bytes) {
  Envelope envelope = TRY(Envelope::decode(bytes));
  if (!envelope.is_sealed_as(kTag)) return invalid("this is not a UCAN delegation");
  const FieldReader fields(envelope.fields);
  const KelbrantDid audience = TRY(fields.did("aud"));
  // A null `sub` means all subjects. A missing one is an error, and must not pass for null.
  const bool is_over_all = envelope.fields.find("sub") && !fields.find("sub");
  const std::optional<KelbrantDid> subject =
      is_over_all ? std::nullopt : std::optional(TRY(fields.did("sub")));
  Command command = TRY(Command::parse(*TRY(fields.require<std::string>("cmd"))));
  Policy policy = TRY(policy_from_cbor(Cbor(*TRY(fields.require<Cbor::List>("pol")))));
  const auto expires_s = TRY(fields.seconds("exp"));
  const auto not_before_s = TRY(fields.seconds("nbf"));
  const auto* meta = TRY(fields.optional<Cbor::Map>("meta"));
  const Cbor* name = meta ? meta->find(kGroupName) : nullptr;
  const std::string* group_name = name ? name->get_if<std::string>() : nullptr;
  const Cbor* earned_with = meta ? meta->find(kEarnedWith) : nullptr;
  TRY(fields.require<Cbor::ByteString>("nonce"));
  const KelbrantDid issuer = envelope.issuer;
  return EncodedDelegation{
      {issuer, audience, subject, std::move(command), std::move(policy), expires_s, not_before_s,
       group_name ? *group_name : "", earned_with ? read_origin(*earned_with) : std::nullopt},
      std::move(envelope)};
}

Cid delegation_cid(ByteView bytes) {
  Bytes digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(),
         reinterpret_cast<uint8_t*>(digest.data()));
  return {Cid::Codec::kDagCbor, Cid::Hash::kSha2_256, std::move(digest)};
}

bool is_delegation_cid(ByteView cid) {
  const auto read = Cid::from_bytes(cid);
  return read && read->codec == Cid::Codec::kDagCbor && read->hash == Cid::Hash::kSha2_256 &&
         read->digest.size() == SHA256_DIGEST_LENGTH;
}

}  // namespace kelbrant::authz
