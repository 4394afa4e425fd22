// Attestations, with which an author signs that they have published a pack. An attestation is an
// invocation that the author addresses to themselves, and grants nothing.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "authz/encoding/dag_cbor.h"
#include "base/bytes.h"
#include "base/hash/blake3.h"
#include "base/result.h"

namespace kelbrant::authz {

// What the author signs of a pack.
struct PublicationBinding {
  Bytes pack_cid;  // in its 36 bytes
  std::string semantic_version;
  Blake3Digest manifest_digest{};
  int64_t created_at_us = 0;
};

struct PublicationClaims {
  std::string issuer;  // the did:key of the author
  PublicationBinding binding;
  bool expired = false;
};

// The arguments of the invocation.
Cbor::Map canonical_arguments(const PublicationBinding& binding);

// `now_s` is since the UNIX epoch. An expired attestation is no error: see `expired`.
Result<PublicationClaims> verify_publication_attestation(ByteView attestation,
                                                         const PublicationBinding& binding,
                                                         uint64_t now_s);

}  // namespace kelbrant::authz
