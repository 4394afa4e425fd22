// The canonical form of JSON (RFC 8785).

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kelbrant::authz {

// Nothing unless the whole text is one JSON value, with at most 127 levels. Numbers are doubles,
// and the last of several members of one name counts.
std::optional<std::string> canonical_json(std::string_view text);

}  // namespace kelbrant::authz
