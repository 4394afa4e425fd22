// The fixed texts of why a group is not exported.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kelbrant::pack {

// The request is invalid, or the group's content cannot be made into a pack.
std::unexpected<Error> refused(std::string text);
std::unexpected<Error> invalid_stored(std::string_view field);
// A label or an edge type without a name.
std::unexpected<Error> unknown_schema(std::string_view kind, uint32_t id);
std::unexpected<Error> limit_exceeded(std::string_view limit, uint64_t observed, uint64_t most);

}  // namespace kelbrant::pack
