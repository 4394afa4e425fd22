// Identifiers of stored documents. All follow from the document's content, so everybody who holds
// the bytes can derive them.

#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "storage/ids.h"

namespace kelbrant::authz {

inline constexpr size_t kContentIdSize = 32;

// Of the node that stands for the document.
storage::Uuid16 content_node_uuid(ByteView content_id);

// The number in the document's access tag.
uint64_t content_acl_id(ByteView content_id);

}  // namespace kelbrant::authz
