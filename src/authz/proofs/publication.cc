#include "authz/proofs/publication.h"

#include <optional>
#include <utility>

#include "authz/keys/did.h"
#include "authz/proofs/command.h"
#include "authz/proofs/envelope.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kTag = "ucan/inv@1.0.0-rc.1";

std::unexpected<PublicationError> refuse(PublicationError::Kind kind, std::string_view message) {
  return fail(PublicationError(kind, message));
}

PublicationError malformed(const Error& error) {
  return {PublicationError::kMalformed, error.message()};
}

// The value of a token's field, or its fault as one of an attestation.
template <typename T>
Result<T, PublicationError> sound(Result<T, Error> field) {
  if (!field) return fail(malformed(field.error()));
  return std::move(*field);
}

}  // namespace

Cbor::Map canonical_arguments(const PublicationBinding& binding) {
  return Cbor::Map({{"created_at_us", Cbor::Integer{binding.created_at_us}},
                    {"manifest_digest", Cbor::ByteString{Bytes(as_view(binding.manifest_digest))}},
                    {"pack_cid", Cbor::ByteString{binding.pack_cid}},
                    {"semantic_version", binding.semantic_version}});
}

Result<PublicationClaims, PublicationError> verify_publication_attestation(
    ByteView attestation, const PublicationBinding& binding, uint64_t now_s) {
  if (const auto value = Cbor::decode(attestation); !value) {
    const bool is_other_form = value.error().is_other_form();
    return refuse(is_other_form ? PublicationError::kNonCanonical : PublicationError::kMalformed,
                  value.error().message());
  }
  const Envelope envelope = TRY(sound(Envelope::decode(attestation)));
  if (!envelope.is_sealed_as(kTag)) {
    return refuse(PublicationError::kMalformed, "this is not a UCAN invocation");
  }
  const FieldReader fields(envelope.fields);
  const KelbrantDid subject = TRY(sound(fields.did("sub")));
  // An invocation without an audience is addressed to its subject.
  const KelbrantDid audience = fields.find("aud") ? TRY(sound(fields.did("aud"))) : subject;
  const auto command = Command::parse(*TRY(sound(fields.require<std::string>("cmd"))));
  if (!command) return refuse(PublicationError::kMalformed, command.error().message());
  const auto* const arguments = TRY(sound(fields.require<Cbor::Map>("arg")));
  const auto* const proofs = TRY(sound(fields.require<Cbor::List>("prf")));
  const auto* const cause = TRY(sound(fields.optional<Cid>("cause")));
  const auto* const metadata = TRY(sound(fields.optional<Cbor::Map>("meta")));
  const auto* const expiry = TRY(sound(fields.optional<Cbor::Integer>("exp")));
  if (expiry && *expiry < 0) return fail(malformed(FieldReader::wrong("exp")));

  if (!envelope.issuer.key())
    return refuse(PublicationError::kIssuerNotKey, "the issuer has no key");
  if (!envelope.is_signed(*envelope.issuer.key())) {
    return refuse(PublicationError::kBadSignature, "the issuer has not signed this");
  }
  if (subject != envelope.issuer) {
    return refuse(PublicationError::kSubjectMismatch, "the subject is not the issuer");
  }
  if (audience != envelope.issuer) {
    return refuse(PublicationError::kAudienceMismatch, "the audience is not the issuer");
  }
  if (*command != Command::of("/radizezur/publish")) {
    return refuse(PublicationError::kWrongCommand, "the command is not /radizezur/publish");
  }
  if (*arguments != canonical_arguments(binding)) {
    return refuse(PublicationError::kArgumentsMismatch, "this was signed for another pack");
  }
  if (!proofs->empty() || cause || (metadata && !metadata->entries().empty())) {
    return refuse(PublicationError::kUnsupported,
                  "an attestation has no proofs, cause or metadata");
  }
  if (expiry && *expiry > kMaxSeconds) {
    return refuse(PublicationError::kBadExpiry, "the expiry is out of range");
  }
  return PublicationClaims{.issuer = envelope.issuer.to_text(),
                           .binding = binding,
                           .expired = expiry && *expiry < now_s};
}

}  // namespace kelbrant::authz
