// Identifiers as people and clients write them, and new ones at random.

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "storage/ids.h"

namespace kelbrant::storage {

// "0c186322-07e0-f417-d9af-59544929c959"
std::string uuid_text(const Uuid16& uuid);

// Takes this form, also in braces or after "urn:uuid:", and the 32 digits alone, in either case.
std::optional<Uuid16> parse_uuid(std::string_view text);

// Of version 4. Two are never equal, whoever drew them and when.
Uuid16 random_uuid();

}  // namespace kelbrant::storage
