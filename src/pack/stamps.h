// The attributes by which a stored record says from which pack it comes. Only nodes set them: a
// pack's own properties cannot have these names.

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

// Of an installed record.
inline constexpr std::string_view kPackCid = "radizezur.pack_cid";          // as hexadecimal text
inline constexpr std::string_view kLocalId = "radizezur.local_id";          // likewise
inline constexpr std::string_view kCitationIds = "radizezur.citation_ids";  // a list of such ids
inline constexpr std::string_view kCitations = "radizezur.citations";  // a map for each of them

// Of a copy that a group has made for itself, which keeps the last three, too.
inline constexpr std::string_view kSourceCid = "radizezur.source_cid";
inline constexpr std::string_view kSourceVersion = "radizezur.source_version";
inline constexpr std::string_view kForkedAt = "radizezur.forked_at_us";
inline constexpr std::string_view kOriginalOrigin = "radizezur.original_origin";

}  // namespace stamps

// The id within the pack of a record that an install of it has stored; nothing for any other.
std::optional<Id16> installed_local_id(const Attributes& attributes, ByteView uuid,
                                       ByteView pack_cid);

}  // namespace kelbrant::pack
