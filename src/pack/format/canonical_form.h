// The canonical form of a pack's parts, which gives equal content equal bytes and so the same CID:
// sets are sorted and without duplicates, texts are in NFC, numbers are finite, and so on;
// docs/pack-format.md has the list.

#pragma once

#include <string_view>

#include "pack/format/pack_error.h"
#include "wire/pb/pack.h"

namespace kelbrant::pack {

// The content policy of packs: refined knowledge, but no working memory, which is private.
inline constexpr std::string_view kContentPolicy = "refined-v1";

// Whether the policy keeps out nodes with this label.
bool is_private_label(std::string_view label);

// Each rewrites its argument into canonical form, and returns whether that changed anything. After
// a failure the argument is partly rewritten.
Result<bool> make_canonical(pb::PackNode& node);
Result<bool> make_canonical(pb::PackEdge& edge);
Result<bool> make_canonical(pb::PackCitation& citation);
Result<bool> make_canonical(pb::PackEvidence& evidence);
// The digest is not looked at, nor whether the declared counts are right.
Result<bool> make_canonical(pb::PackManifest& manifest);

// The message, if it is in canonical form already. The name is for the error.
template <typename M>
Result<M> require_canonical(std::string_view name, M message) {
  if (TRY(make_canonical(message))) return refuse<PackError::kNonCanonicalWire>(name);
  return message;
}

// Checks the descriptor of one frame in a manifest.
Result<> check_frame(const pb::PackFrameDescriptor& frame);

}  // namespace kelbrant::pack
