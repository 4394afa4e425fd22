#include "authz/proofs/publication.h"

#include <optional>
#include <utility>

#include "authz/invalid.h"
#include "authz/keys/did.h"
#include "authz/proofs/command.h"
#include "authz/proofs/envelope.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kTag = "ucan/inv@1.0.0-rc.1";

}  // namespace

Cbor::Map canonical_arguments(const PublicationBinding& binding) {
  return Cbor::Map({{"created_at_us", Cbor::Integer{binding.created_at_us}},
                    {"manifest_digest", Cbor::ByteString{Bytes(as_view(binding.manifest_digest))}},
                    {"pack_cid", Cbor::ByteString{binding.pack_cid}},
                    {"semantic_version", binding.semantic_version}});
}

Result<PublicationClaims> verify_publication_attestation(ByteView attestation,
                                                         const PublicationBinding& binding,
                                                         uint64_t now_s) {
  const Envelope envelope = TRY(Envelope::decode(attestation));
  if (!envelope.is_sealed_as(kTag)) {
    return invalid("this is not a UCAN invocation");
  }
  const FieldReader fields(envelope.fields);
  const KelbrantDid subject = TRY(fields.did("sub"));
  // An invocation without an audience is addressed to its subject.
  const KelbrantDid audience = fields.find("aud") ? TRY(fields.did("aud")) : subject;
  const Command command = TRY(Command::parse(*TRY(fields.require<std::string>("cmd"))));
  const auto* const arguments = TRY(fields.require<Cbor::Map>("arg"));
  const auto* const proofs = TRY(fields.require<Cbor::List>("prf"));
  const auto* const cause = TRY(fields.optional<Cid>("cause"));
  const auto* const metadata = TRY(fields.optional<Cbor::Map>("meta"));
  const auto* const expiry = TRY(fields.optional<Cbor::Integer>("exp"));
  if (expiry && *expiry < 0) return fail(FieldReader::wrong("exp"));

  if (!envelope.issuer.key()) return invalid("the issuer has no key");
  if (!envelope.is_signed(*envelope.issuer.key())) {
    return invalid("the issuer has not signed this");
  }
  if (subject != envelope.issuer) {
    return invalid("the subject is not the issuer");
  }
  if (audience != envelope.issuer) {
    return invalid("the audience is not the issuer");
  }
  if (command != Command::of("/radizezur/publish")) {
    return invalid("the command is not /radizezur/publish");
  }
  if (*arguments != canonical_arguments(binding)) {
    return invalid("this was signed for another pack");
  }
  if (!proofs->empty() || cause || (metadata && !metadata->entries().empty())) {
    return invalid("an attestation has no proofs, cause or metadata");
  }
  if (expiry && *expiry > kMaxSeconds) {
    return invalid("the expiry is out of range");
  }
  return PublicationClaims{.issuer = envelope.issuer.to_text(),
                           .binding = binding,
                           .expired = expiry && *expiry < now_s};
}

}  // namespace kelbrant::authz
