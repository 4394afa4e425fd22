// Identifiers of stored documents. All follow from the document's content, so everybody who holds
// the bytes can derive them.

#pragma once

#include <cstdint>
#include <string_view>

#include "authz/encoding/canonical_form.h"
#include "authz/keys/kdoc_sealer.h"
#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::authz {

inline constexpr size_t kContentIdSize = 32;

// The id also depends on the media class: the same bytes as text and as JSON have two ids.
Bytes content_id_from_canonical(MediaClass media_class, ByteView canonical);

// All that follows from a document's bytes.
struct DerivedContent {
  Bytes canonical;
  Bytes content_id;
  KDoc k_doc;
};
DerivedContent derive(MediaClass media_class, ByteView raw);

// The uuid of the graph node of a document that groups share.
storage::Uuid16 content_node_uuid(ByteView content_id);

// The uuid of the graph node of a group's own document. It depends on the group, so that each has
// its own node.
storage::Uuid16 private_content_node_uuid(ByteView content_id, std::string_view group_id);

// The number in the document's access tag.
uint64_t content_acl_id(ByteView content_id);

// Whether a document is so short or uniform that strangers could guess it, derive its id, and so
// find out that somebody has stored it.
enum class Entropy : uint8_t { kLow, kSufficient };
Entropy classify(ByteView canonical);

}  // namespace kelbrant::authz
