// Signed packs.

#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "authz/proofs/publication.h"
#include "authz/testing/tokens.h"
#include "pack/format/canonical_pack.h"

namespace kelbrant::pack {

// The author's signature under the pack, whose manifest must name the author.
inline pb::PackAttestation attest(const CanonicalPack& pack, uint8_t author,
                                  std::optional<uint64_t> expires_s = {}) {
  authz::PublicationBinding binding{.pack_cid = pack.semantic_cid().to_bytes(),
                                    .semantic_version = pack.core().semantic_version,
                                    .created_at_us = pack.core().created_at_us};
  std::ranges::copy(pack.manifest().manifest_digest, binding.manifest_digest.begin());
  const authz::Asking asking{.by = author,
                             .command = "/radizezur/publish",
                             .subject = authz::did_of(author),
                             .arguments = canonical_arguments(binding),
                             .expires_s = expires_s};
  return {.author_did = authz::did_of(author).to_text(), .envelope = asking.sign()};
}

}  // namespace kelbrant::pack
