// The form in which documents are compared. Uploads that differ only in how they were saved, such
// as in their line ends or in the order of JSON members, count as the same document.
//
// Clients derive the same form (docs/authorization.md), so it never changes.

#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace kelbrant::authz {

enum class MediaClass : uint8_t { kText, kJson, kMessage, kBinary };

// A document of a JSON class that does not parse as JSON is returned unchanged.
Bytes canonicalize(MediaClass media_class, ByteView raw);

}  // namespace kelbrant::authz
