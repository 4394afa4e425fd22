// The canonical form of JSON (RFC 8785).

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kelbrant::authz {

// Nothing unless the whole text is one JSON value, nested at most 127 levels deep. Numbers are
// doubles, and of members with the same name the last one counts. With `keeps_digits`, which is not
// that form, integers stay as they are: long ones may be the numbers of orders or accounts.
std::optional<std::string> canonical_json(std::string_view text, bool keeps_digits = false);

}  // namespace kelbrant::authz
