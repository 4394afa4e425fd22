// The attributes by which a stored record says from which pack it comes. Nodes set them, and never
// trust one that a pack has brought as a property of its own.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "graph/attributes.h"
#include "pack/format/identity.h"

namespace kelbrant::pack {

using graph::Attributes;
using graph::text_at;

namespace stamps {

// On installed records.
inline constexpr std::string_view kPackCid = "radizezur.pack_cid";          // as hexadecimal text
inline constexpr std::string_view kLocalId = "radizezur.local_id";          // likewise
inline constexpr std::string_view kCitationIds = "radizezur.citation_ids";  // a list of such ids
inline constexpr std::string_view kCitations = "radizezur.citations";  // a map for each of them

// On the copies that a fork makes in a group, which also keep the last three above.
inline constexpr std::string_view kSourceCid = "radizezur.source_cid";
inline constexpr std::string_view kSourceVersion = "radizezur.source_version";
inline constexpr std::string_view kForkedAt = "radizezur.forked_at_us";
inline constexpr std::string_view kOriginalOrigin = "radizezur.original_origin";

}  // namespace stamps

// The pack-local id of a record that an install of this pack has stored; nothing for other records.
std::optional<Id16> installed_local_id(const Attributes& attributes, ByteView uuid,
                                       ByteView pack_cid);

}  // namespace kelbrant::pack
