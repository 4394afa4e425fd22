// The canonical form of JSON (RFC 8785).

#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kelbrant::authz {

// Nothing unless the whole text is one JSON value, nested at most 127 levels deep. Numbers are
// doubles, and of members with the same name the last one counts. Nothing either if an integer
// would get other digits so: documents are stored in this form.
std::optional<std::string> canonical_json(std::string_view text);

}  // namespace kelbrant::authz
