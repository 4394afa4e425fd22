#include "authz/proofs/envelope.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "authz/invalid.h"

namespace kelbrant::authz {
namespace {

constexpr std::string_view kHeaderKey = "h";

// Version 1 of a signature header: Ed25519 over SHA-512, of DAG-CBOR.
constexpr std::string_view kHeader("\x34\x01\xed\x01\xed\x01\x13\x71", 8);

}  // namespace

Error wrong_signature() {
  return {Error::kInvalidArgument, "envelope signature verification failed"};
}

Result<Envelope> Envelope::decode(ByteView bytes) {
  const Cbor whole = TRY(Cbor::decode(bytes));
  const auto* parts = whole.get_if<Cbor::List>();
  if (!parts) return invalid("envelope is not a 2-element array");
  if (parts->size() != 2) {
    return invalid(fmt::format("envelope array has {} elements, expected 2", parts->size()));
  }
  const auto* signature = (*parts)[0].get_if<Cbor::ByteString>();
  if (!signature) return invalid("signature is not a byte string");
  if (signature->bytes.size() != sizeof(Ed25519Signature)) {
    return invalid("signature is not 64 bytes");
  }
  const auto* content = (*parts)[1].get_if<Cbor::Map>();
  if (!content) return invalid("envelope payload is not a map");
  const Cbor::Entry* payload = nullptr;
  for (const Cbor::Entry& entry : content->entries()) {
    if (entry.first != kHeaderKey && (!payload || entry.first < payload->first)) payload = &entry;
  }
  if (!payload) return invalid("envelope carries no payload entry");
  const auto* fields = payload->second.get_if<Cbor::Map>();
  if (!fields) return invalid("payload is not a map");
  const Cbor* const issuer = fields->find("iss");
  const auto* issuer_text = issuer ? issuer->get_if<std::string>() : nullptr;
  if (!issuer_text) return invalid("payload has no string `iss`");
  const auto did = KelbrantDid::parse(*issuer_text);
  if (!did) return invalid("iss is not a valid kelbrant DID");

  const Cbor* const header = content->find(kHeaderKey);
  const auto* header_bytes = header ? header->get_if<Cbor::ByteString>() : nullptr;
  Envelope envelope{.signature = {},
                    .header = header_bytes ? header_bytes->bytes : Bytes(),
                    .tag = payload->first,
                    .entries = content->entries().size(),
                    .issuer = *did,
                    .fields = *fields};
  std::ranges::copy(signature->bytes, envelope.signature.begin());
  return envelope;
}

Bytes Envelope::seal(const Ed25519SigningKey& key, std::string_view tag, Cbor::Map fields) {
  const Cbor payload(std::move(fields));
  const Ed25519Signature signature = key.sign(payload.encode());
  return Cbor(Cbor::List{Cbor::ByteString{Bytes(as_view(signature))},
                         Cbor::Map({{std::string(kHeaderKey), Cbor::ByteString{Bytes(kHeader)}},
                                    {std::string(tag), payload}})})
      .encode();
}

bool Envelope::is_signed(const Ed25519PublicKey& custodian) const {
  const Ed25519PublicKey* const own = issuer.key();
  return verify_ed25519(own ? *own : custodian, signature, Cbor(fields).encode());
}

bool Envelope::is_sealed_as(std::string_view expected_tag) const {
  return header == kHeader && tag == expected_tag && entries == 2;
}

Result<Envelope> verify_envelope(ByteView bytes, const Ed25519PublicKey& custodian) {
  auto envelope = Envelope::decode(bytes);
  if (!envelope) return fail(envelope.error().within(kMalformedEnvelope));
  if (!envelope->is_signed(custodian)) return fail(wrong_signature());
  return envelope;
}

const Cbor* FieldReader::find(std::string_view name) const {
  const Cbor* const value = fields_.find(name);
  return value && !value->is_null() ? value : nullptr;
}

Result<KelbrantDid> FieldReader::did(std::string_view name) const {
  const auto did = KelbrantDid::parse(*TRY(require<std::string>(name)));
  if (!did) return invalid(fmt::format("`{}`: {}", name, did.error().message()));
  return *did;
}

Result<std::optional<uint64_t>> FieldReader::seconds(std::string_view name) const {
  const auto* value = TRY(optional<Cbor::Integer>(name));
  if (!value) return std::nullopt;
  if (*value < 0 || *value > kMaxSeconds) return fail(wrong(name));
  return static_cast<uint64_t>(*value);
}

Error FieldReader::wrong(std::string_view name) {
  return {Error::kInvalidArgument, fmt::format("`{}` is missing or of the wrong kind", name)};
}

}  // namespace kelbrant::authz
