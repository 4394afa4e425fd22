#include "authz/possession/possession.h"

#include <openssl/crypto.h>

#include "base/random.h"

namespace kelbrant::authz {

ChallengeNonce random_nonce() {
  ChallengeNonce nonce;
  fill_secure_random(nonce);
  return nonce;
}

Blake3Digest compute_proof(const KDoc& k_doc, ByteView nonce, std::string_view client_did,
                           ByteView content_id) {
  return Blake3::keyed(k_doc).update(nonce).update(client_did).update(content_id).finalize();
}

ProofVerdict verify_proof(const KDoc& k_doc, const pb::Challenge& challenge, ByteView proof,
                          int64_t now_us) {
  if (now_us >= challenge.expires_at_us) return ProofVerdict::kExpired;
  const Blake3Digest expected =
      compute_proof(k_doc, challenge.nonce, challenge.client_did, challenge.content_id);
  const bool is_valid = challenge.nonce.size() == sizeof(ChallengeNonce) &&
                        proof.size() == expected.size() &&
                        CRYPTO_memcmp(proof.data(), expected.data(), expected.size()) == 0;
  return is_valid ? ProofVerdict::kValid : ProofVerdict::kInvalid;
}

}  // namespace kelbrant::authz
