// The envelope of every token: an issuer's signature over a map of fields, as DAG-CBOR:
//
//   [signature, {"h": header, tag: fields}]
//
// The signature covers the encoding of the fields alone. docs/authorization.md has the details.

#pragma once

#include <string>
#include <string_view>

#include "authz/encoding/dag_cbor.h"
#include "authz/keys/did.h"
#include "authz/keys/ed25519.h"
#include "base/bytes.h"
#include "base/result.h"

namespace kelbrant::authz {

// Why a token was rejected: `within` this it is malformed, or its signature is wrong.
inline constexpr std::string_view kMalformedEnvelope = "malformed UCAN envelope";
Error wrong_signature();

struct Envelope {
  // Checks neither the signature nor the header nor the tag.
  static Result<Envelope> decode(ByteView bytes);

  // Signs and encodes a new token. The field "iss" must name the holder of the key.
  static Bytes seal(const Ed25519SigningKey& key, std::string_view tag, Cbor::Map fields);

  // Whether the signature is that of the issuer, or of the custodian if the issuer has no key.
  bool is_signed(const Ed25519PublicKey& custodian) const;

  // Whether it was sealed as `seal` does, with no other header, tag or entry.
  bool is_sealed_as(std::string_view expected_tag) const;

  Ed25519Signature signature;
  Bytes header;     // empty if there is none
  std::string tag;  // the key of the fields in the map
  size_t entries;   // of the map with header and fields
  KelbrantDid issuer;
  Cbor::Map fields;
};

Result<Envelope> verify_envelope(ByteView bytes, const Ed25519PublicKey& custodian);

// Reads the fields that tokens have in common. Every failure names its field.
class FieldReader {
 public:
  explicit FieldReader(const Cbor::Map& fields) : fields_(fields) {}

  // Null if the field is absent or null.
  const Cbor* find(std::string_view name) const;

  template <typename T>
  Result<const T*> require(std::string_view name) const {
    const Cbor* const value = fields_.find(name);
    const T* const found = value ? value->get_if<T>() : nullptr;
    if (!found) return fail(wrong(name));
    return found;
  }

  // Null if the field is absent or null; a value of another type is an error.
  template <typename T>
  Result<const T*> optional(std::string_view name) const {
    return find(name) ? require<T>(name) : nullptr;
  }

  Result<KelbrantDid> did(std::string_view name) const;

  // Since the UNIX epoch.
  Result<std::optional<uint64_t>> seconds(std::string_view name) const;

  static Error wrong(std::string_view name);

 private:
  const Cbor::Map& fields_;
};

// The latest moment that a token can name.
inline constexpr uint64_t kMaxSeconds = (uint64_t{1} << 53) - 1;

}  // namespace kelbrant::authz
