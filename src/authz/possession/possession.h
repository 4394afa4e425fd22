// Proofs that somebody holds a document's bytes, without sending them: the node gives out a random
// number, and gets it back hashed under a key that only follows from the bytes.

#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "authz/keys/kdoc_sealer.h"
#include "base/bytes.h"
#include "base/hash/blake3.h"
#include "wire/pb/effects.h"

namespace kelbrant::authz {

using ChallengeNonce = std::array<uint8_t, 32>;

ChallengeNonce random_nonce();

// The answer to a challenge. Clients compute the same.
Blake3Digest compute_proof(const KDoc& k_doc, ByteView nonce, std::string_view client_did,
                           ByteView content_id);

enum class ProofVerdict : uint8_t { kValid, kInvalid, kExpired };

// Compares in constant time, so that the time tells nothing about the right proof.
ProofVerdict verify_proof(const KDoc& k_doc, const pb::Challenge& challenge, ByteView proof,
                          int64_t now_us);

}  // namespace kelbrant::authz
