// Checks what a manifest declares, and computes the two hashes over it: the digest of all of it,
// and the pack's CID, which leaves the transport hints out.

#pragma once

#include "base/hash/blake3.h"
#include "base/hash/cid.h"
#include "pack/format/limits.h"
#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// Over everything but the digest itself.
Blake3Digest manifest_digest(const pb::PackManifest& manifest);

// The frames must be well formed.
Cid semantic_cid(const pb::PackManifestCore& core);

// Whether the declared frames are well formed, in order and within the limits, and add up to the
// declared counts.
Result<> check_declarations(const pb::PackManifestCore& core, const PackLimits& limits);

}  // namespace kelbrant::pack
