// The attributes by which a stored record says from which pack it comes. Only nodes set them: a
// pack's own properties cannot have these names.

#pragma once

#include <string_view>

namespace kelbrant::pack::stamps {

inline constexpr std::string_view kPackCid = "radizezur.pack_cid";          // as hexadecimal text
inline constexpr std::string_view kLocalId = "radizezur.local_id";          // likewise
inline constexpr std::string_view kCitationIds = "radizezur.citation_ids";  // a list of such ids
inline constexpr std::string_view kCitations = "radizezur.citations";  // a map for each of them

}  // namespace kelbrant::pack::stamps
